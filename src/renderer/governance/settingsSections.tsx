/*
 * Gives the audit log page and the production logs page the governance part of the workspace
 * bridge, through which they make their requests.
 */
import { ProductAuditLogsPage } from "@corvane/product-ui/governance/ProductAuditLogsPage.tsx";
import { ProductProductionLogsPage } from "@corvane/product-ui/governance/ProductProductionLogsPage.tsx";
import { useWorkspaceBridge } from "../data/pageContext.ts";

export const AuditLogSection = () => <ProductAuditLogsPage api={useWorkspaceBridge().governance} />;

export const ProductionLogsSection = () => (
  <ProductProductionLogsPage api={useWorkspaceBridge().governance} />
);
