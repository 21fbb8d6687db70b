/*
 * Manages the tool servers of one worker: its connectors, the keys of a digital employee, and a
 * list of further active servers to add. Adding one writes a longer `toolServerReferences` to the
 * worker, while registering or editing a server goes through `McpServerDialog`, mounted as long as
 * `edited` is set. The dialog keeps its fields as separate state and joins them into `input` at
 * each render. A viewer who may not manage permissions gets just the keys or a notice.
 */
import { TRAIN_CATALOG_ID } from "@corvane/client-sdk/connectors/catalog.ts";
import { connectorName } from "@corvane/client-sdk/connectors/connectorName.ts";
import { MCP_TRANSPORTS, type McpServerRecord } from "@corvane/client-sdk/agents/workers.ts";
import Pencil from "lucide-react/icons/pencil";
import Plug from "lucide-react/icons/plug";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { linesError } from "../../components/forms/limits.ts";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { EmployeeConnectorKeys } from "../../connectors/EmployeeConnectorKeys.tsx";
import { ProductConnectorsPanel } from "../../connectors/ProductConnectorsPanel.tsx";
import { connectorKind } from "../../connectors/records.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { activeOnly } from "../choices.tsx";
import { may, useAgentsScreen, type WorkerTabProps } from "../context.ts";
import { linesOf, recordOf, updateWorker, type Pair } from "../form/draft.ts";
import { NumberField } from "../form/NumberField.tsx";
import { EnvironmentEditor } from "../form/PairsEditor.tsx";
import { agentsWrite, useWrite } from "../writes.ts";

/**
 * Has to keep the same fields as `input` in the dialog, since `useSharedEdit` takes both as one
 * type. The list and the record are copied so that they aren't shared with the server's own. Id
 * and version stay out because they aren't edited.
 */
const serverFields = (server: McpServerRecord) => ({
  name: server.name,
  transport: server.transport,
  command: server.command,
  arguments: [...server.arguments],
  environmentReferences: { ...server.environmentReferences },
  timeoutMs: server.timeoutMs,
});

function McpServerDialog({
  server,
  onClose,
}: {
  /**
   * Undefined registers a new server. For an edit, a newer record of the same server may arrive
   * while the dialog is open.
   */
  readonly server: McpServerRecord | undefined;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  // These states read `server` on mount only, so a newer record doesn't overwrite what the user is
  // typing.
  const [name, setName] = useState(server?.name ?? "");
  const [transport, setTransport] = useState(server?.transport ?? "STREAMABLE_HTTP");
  const [command, setCommand] = useState(server?.command ?? "");
  // Edited as text with one argument to a line: "--port" and "80" stand on two lines, and
  // `linesOf` takes them apart again for `input`.
  const [argumentLines, setArgumentLines] = useState(server?.arguments.join("\n") ?? "");
  // A list of pairs can hold the same name twice or an empty one while the user is still typing,
  // which a record can't. `recordOf` makes the record for saving.
  const [environment, setEnvironment] = useState<readonly Pair[]>(
    Object.entries(server?.environmentReferences ?? {}),
  );
  // Shown in seconds and saved in milliseconds: 30,000 starts as 30, and an entered 1.5 is saved
  // as 1,500. A new server starts with 30 seconds.
  const [seconds, setSeconds] = useState((server?.timeoutMs ?? 30_000) / 1000);
  // An error here also disables the submit button.
  const argumentError = linesError(linesOf(argumentLines), { lines: 128, length: 2000 }, t);
  // Both transports share the `command` state, which is a program for STDIO and a URL otherwise.
  // Switching keeps the text and changes its label and placeholder.
  const isProgram = transport === "STDIO";
  const input = {
    name,
    transport,
    command,
    arguments: linesOf(argumentLines),
    environmentReferences: recordOf(environment),
    timeoutMs: Math.round(seconds * 1000),
  };
  // Without a record, `fieldsOf` returns the input itself, so there is nothing for it to differ
  // from. The label for the environment lists the names and leaves out the values, and the timeout
  // is given in seconds as in the form.
  const write = useSharedEdit<McpServerRecord | undefined, typeof input>(server, input, {
    fieldsOf: (shown) => (shown ? serverFields(shown) : input),
    reloads: agentsWrite.invalidates,
    labels: {
      name: t("common.name"),
      transport: [t("agents.mcp.transport"), (value) => t(`connectors.transport.${value}`)],
      command: t(isProgram ? "agents.mcp.command" : "agents.mcp.url"),
      arguments: [t("agents.mcp.arguments"), (lines) => lines.join("\n")],
      environmentReferences: [
        t("agents.form.environment"),
        (references) => Object.keys(references).join(", "),
      ],
      timeoutMs: [t("agents.mcp.timeout"), (milliseconds) => String(milliseconds / 1000)],
    },
  });
  // A new server has no version to send, so it is registered directly without `write`. The type
  // lets `shown` be undefined, hence the fallback to 0.
  const save = async (): Promise<unknown> =>
    server
      ? write((fields, shown) => api.updateMcpServer(server.id, shown?.version ?? 0, fields))
      : api.registerMcpServer(input);
  const form = useWriteForm(save, {
    ...agentsWrite,
    successMessage: t(server ? "agents.mcp.updated" : "agents.mcp.registered"),
    onClose,
  });
  // Name and command must hold more than blanks. `toReversed` returns a copy, so the shared list
  // of transports keeps its order. The timeout field spans 1 to 120 seconds, thus 1,000 to 120,000
  // ms.
  return (
    <FormDialog
      {...form}
      title={t(server ? "agents.mcp.edit" : "agents.mcp.register")}
      submitDisabled={name.trim() === "" || command.trim() === "" || argumentError !== undefined}
    >
      <div className="grid grid-cols-[1fr_auto] gap-x-4">
        <Field label={t("common.name")}>
          <Input maxLength={80} value={name} onValueChange={setName} />
        </Field>
        <Field label={t("agents.mcp.transport")}>
          <SegmentedControl
            aria-label={t("agents.mcp.transport")}
            value={transport}
            onValueChange={setTransport}
            choices={MCP_TRANSPORTS.toReversed().map((value) => ({
              value,
              label: t(`connectors.transport.${value}`),
            }))}
          />
        </Field>
      </div>
      <Field label={t(isProgram ? "agents.mcp.command" : "agents.mcp.url")}>
        <Input
          spellCheck={false}
          placeholder={isProgram ? "/usr/local/bin/my-server" : "https://example.com/mcp"}
          value={command}
          onValueChange={setCommand}
        />
      </Field>
      {isProgram && (
        <Field
          label={t("agents.mcp.arguments")}
          description={t("agents.form.onePerLine")}
          error={argumentError}
        >
          <Textarea autoGrow spellCheck={false} value={argumentLines} onValueChange={setArgumentLines} />
        </Field>
      )}
      <EnvironmentEditor
        description={t("agents.form.environmentHint")}
        pairs={environment}
        onChange={setEnvironment}
      />
      <NumberField
        label={t("agents.mcp.timeout")}
        min={1}
        max={120}
        step="any"
        value={seconds}
        onValueChange={setSeconds}
      />
    </FormDialog>
  );
}

export function McpTab({ worker, data }: WorkerTabProps) {
  const t = useTranslate();
  const { api, mcpConnectors, employeeMcp, onChanges } = useAgentsScreen();
  const changes = [onChanges(["mcp_server", "agent"])];
  // Undefined keeps the dialog closed, "new" opens it empty, and a record opens it for editing
  // that server.
  const [edited, setEdited] = useState<McpServerRecord | "new">();
  const mayUpdate = may(worker, "UPDATE");
  const bound = worker.toolServerReferences;
  // The connectors panel lists the bound ones, and rail tickets serve only their user's own conversations.
  const servers = activeOnly(data.mcpServers).filter(
    ({ id, catalogId }) => !bound.includes(id) && catalogId !== TRAIN_CATALOG_ID,
  );
  // The update carries the whole list: with [a] bound, adding b sends [a, b], and without `bound`
  // it would send b alone. The add buttons are disabled while a write is pending, because a second
  // one started from the same `bound` would leave out the first id.
  const bind = useWrite(
    (id: string) =>
      updateWorker(api, worker, {
        toolServerReferences: [...bound, id],
      }),
    { successMessage: t("agents.notice.updated") },
  );
  // False for an agent, which renders nothing. It is built ahead of the permission check because
  // both results below show it.
  const keys = worker.workerKind === "DIGITAL_EMPLOYEE" && (
    <EmployeeConnectorKeys actions={employeeMcp(worker.id)} invalidateOn={changes} />
  );
  // React needs the same hooks at each render, so they all have to stay above this return. The
  // notice is hidden unless it is the first child, so it shows when nothing is rendered for the
  // keys.
  if (!may(worker, "MANAGE_PERMISSIONS")) {
    return (
      <PageBody narrow>
        {keys}
        <EmptyState className="not-first:hidden" icon={Plug} title={t("agents.mcp.noKeys")} />
      </PageBody>
    );
  }
  return (
    <PageBody narrow>
      <ProductConnectorsPanel
        embedded
        actions={mcpConnectors(worker.id)}
        canCreate={mayUpdate}
        invalidateOn={changes}
      />
      {keys}
      <Section
        title={t("agents.mcp.title")}
        description={t("agents.mcp.hint")}
        actions={
          mayUpdate && (
            <Button icon={Plus} onClick={() => setEdited("new")}>
              {t("agents.mcp.register")}
            </Button>
          )
        }
      >
        {servers.length === 0 ? (
          <EmptyState icon={Plug} title={t("agents.mcp.empty")} />
        ) : (
          <ul className="divide-y divide-line rounded-lg border border-line">
            {servers.map((server) => {
              // Servers from the catalog show no command and can't be edited here, even when
              // `canManage` is set. The edit button is left out where it doesn't apply, while the
              // add button stays visible but disabled without the right to update.
              const { id, name, catalogId, transport, command, canManage } = server;
              return (
                <li key={id} className="flex items-center gap-3 px-4 py-2.5">
                  <div className="min-w-0 grow">
                    <p className="flex items-center gap-2">
                      <span className="truncate font-medium">{connectorName({ name, catalogId }, t)}</span>
                      <Badge>{connectorKind({ command, transport }, t)}</Badge>
                    </p>
                    {!catalogId && <p className="truncate text-sm text-muted">{command}</p>}
                  </div>
                  {canManage && !catalogId && (
                    <IconButton
                      size="compact"
                      icon={Pencil}
                      label={t("agents.mcp.edit")}
                      onClick={() => setEdited(server)}
                    />
                  )}
                  <Button
                    size="compact"
                    disabled={!mayUpdate || bind.isPending}
                    onClick={() => bind.mutate(id)}
                  >
                    {t("common.add")}
                  </Button>
                </li>
              );
            })}
          </ul>
        )}
      </Section>
      {edited && (
        <McpServerDialog
          // Somebody else may have added it to this agent meanwhile, or removed it.
          server={
            edited === "new" ? undefined : (data.mcpServers.find(({ id }) => id === edited.id) ?? edited)
          }
          onClose={() => setEdited(undefined)}
        />
      )}
    </PageBody>
  );
}
