import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { describeDatabase } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { expect, test, vi } from "vitest";
import { WAIT_LIMIT_MS } from "../../../../../scripts/testLimits.ts";
import { startTestWorkspace } from "../../../testing/controlPlane.ts";
import { withDatabase } from "../../databases/services.ts";
import { hasPostgresql, startPostgresql } from "../../databases/testing/servers.ts";
import { createFlows, graphOf, nodeId, outputsOf, settled } from "../testing/flows.ts";

test.runIf(hasPostgresql)(
  "a saved connection opens only its database, and what a step leaves out is marked",
  async () => {
    await using database = await startPostgresql();
    const { uri } = database;
    const ping = () =>
      withDatabase(uri, { timeoutMs: 5000 }, (connection) =>
        connection.query("SELECT 1", { maxRows: 1, readOnly: true }),
      );
    await vi.waitFor(ping, { timeout: WAIT_LIMIT_MS, interval: 100 });
    const { plane, client, scope } = await startTestWorkspace();
    const { draw, start, view } = createFlows(client, scope);
    const run = async (graph: ReturnType<typeof graphOf>, values = {}) => {
      const { id } = await start(await draw(graph), values);
      await settled(plane, id);
      return view(id);
    };
    const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
    const id = await draw(graphOf({ begin: ["start"] }, []));
    const descriptor = { engine: "postgresql", host: "", port: 1, database: "", username: "" };
    const variable = {
      name: "CRM",
      kind: "SECRET_REFERENCE" as const,
      description: describeDatabase({ name: "CRM", description: "", ...descriptor }),
      storedValue: uri,
    };
    await api.saveOrchestrationVariable(id, variable);
    const [stored] = (await api.loadOrchestrationDetail(id)).variables;
    const { id: variableId, version } = stored ?? {};
    const opened = { ...variable, id: variableId, version, description: "", storedValue: "***" };
    await expect(api.saveOrchestrationVariable(id, opened)).rejects.toMatchObject({
      code: "ORCHESTRATION_VARIABLE_VALUE_REQUIRED",
    });

    for (const reference of ["{{workspace.CRM}}", "secret://CRM", "Password: {{ workspace.CRM }}"]) {
      const { run: refused } = await run(
        graphOf({ begin: ["start"], peek: ["mock-data", { data: reference }] }, [["begin", "peek"]]),
      );
      expect(refused.errorMessage).toBe("ORCHESTRATION_CONNECTION_NOT_READABLE");
    }

    const given = (name: string) => `{{upstream.${nodeId("begin")}.outputs.out.${name}}}`;
    const query = `SELECT n, now() < now() + interval '${given("days")} days' AS later
    FROM generate_series(1, 9) n WHERE n = ANY(${given("some")}) OR n IN (${given("others")}) ORDER BY n`;
    const ask = (connection: string) =>
      ["sql-database", { connection_uri: connection, query, maxRows: 3 }] as const;
    const steps = {
      begin: ["start"],
      ask: ask("{{workspace.CRM}}"),
      again: ask("secret://CRM"),
      plain: ask(uri),
      peek: [
        "mock-data",
        {
          data: ["ask", "again", "plain"].map((name) => `{{upstream.${nodeId(name)}.inputs.connection_uri}}`),
        },
      ],
    } as const;
    const links = ["ask", "again", "plain", "peek"].map(
      (name, index, all) => [all[index - 1] ?? "begin", name] as const,
    );
    const values = { days: 2, some: [1, 2], others: [4, 5] };
    const done = await run(graphOf(steps, links), values);
    expect(done.run).toMatchObject({
      status: "COMPLETED",
      omissions: ["ask", "again", "plain"].map((name) => ({
        reason: "ROWS_CUT",
        count: 3,
        nodeId: nodeId(name),
      })),
    });
    const rows = [1, 2, 4].map((n) => ({ n, later: true }));
    for (const name of ["ask", "again", "plain"])
      expect(outputsOf(done, name)).toMatchObject({ result: rows, is_partial: true });
    expect(outputsOf(done, "peek")).toEqual({ out: [null, null, null] });
  },
);
