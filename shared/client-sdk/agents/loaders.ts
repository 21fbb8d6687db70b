import type { ControlPlaneClient } from "../controlPlane/client.ts";
import type { AgentRecord } from "./workers.ts";

const PAGE_SIZE = 50;

/** Every active digital employee that the caller may see, by name. */
export async function loadDigitalEmployeeDirectoryValues(
  client: Pick<ControlPlaneClient, "listDigitalEmployeesV1">,
  accessToken: string,
  tenantId: string,
  workspaceId: string,
): Promise<AgentRecord[]> {
  const employees: AgentRecord[] = [];
  for (let page = 1, totalPages = 1; page <= totalPages; page += 1) {
    const response = await client.listDigitalEmployeesV1(
      tenantId,
      workspaceId,
      {
        page,
        pageSize: PAGE_SIZE,
        query: "",
        segment: "ALL",
        availability: "ALL",
        sort: "NAME",
        presenceProjection: "AUTHORITATIVE",
      },
      accessToken,
    );
    employees.push(...response.items.map(({ employee }) => employee));
    ({ totalPages } = response);
  }
  return employees;
}
