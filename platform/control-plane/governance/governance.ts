import { controlPlaneModule } from "../module.ts";
import { auditTable } from "./store.ts";

export const governance = controlPlaneModule({
  name: "governance",
  migrations: { "create-audit-records": auditTable.createTable() },
});
