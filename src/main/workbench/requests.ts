import { workbenchRequests, workbenchUiRequests } from "../../shared/workbench/requests.ts";
import { requestRows, unavailable } from "../requestRows.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";

export const workbenchRows = [
  ...requestRows(workbenchRequests, (): GroupService<typeof workbenchRequests> => unavailable()),
  ...requestRows(workbenchUiRequests, (): GroupService<typeof workbenchUiRequests> => unavailable()),
];
