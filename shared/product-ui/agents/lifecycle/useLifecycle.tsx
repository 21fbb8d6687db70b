/*
 * Offers the lifecycle actions on workers: archive, restore, remove, duplicate and stop. Archive,
 * remove and stop wait for a confirmation, then the work runs as a callback in the one shared
 * `command`, and the text it returns becomes the success toast. Archiving a single digital
 * employee goes another way: it sets `archiving`, which makes `dialog` render, so a caller must
 * place the returned `dialog` in its output. Menu items act on one worker, while the returned
 * archive, restore and remove also take a selection.
 */
import type { Agent, LifecycleOperation } from "@corvane/client-sdk/agents/workers.ts";
import Archive from "lucide-react/icons/archive";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import CircleStop from "lucide-react/icons/circle-stop";
import Copy from "lucide-react/icons/copy";
import Trash from "lucide-react/icons/trash";
import { useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { may, surfaceOf, useAgentsScreen, workerRoute } from "../context.ts";
import { ARCHIVE_ERRORS } from "../errors.ts";
import { useWrite } from "../writes.ts";
import { ArchiveEmployeeDialog } from "./ArchiveEmployeeDialog.tsx";

/**
 * Batch calls get each worker's id together with the version held by the caller, not the whole
 * worker.
 */
const versionsOf = (workers: readonly Agent[]) => workers.map(({ id, version }) => ({ id, version }));

/** What can be done to workers as a whole, from the directory or from a worker's own page. */
export function useLifecycle(onRemoved?: () => void) {
  const t = useTranslate();
  const confirm = useConfirm();
  const { api, kind, navigate } = useAgentsScreen();
  const isEmployee = kind === "DIGITAL_EMPLOYEE";
  // Set only for a lone digital employee. Its presence opens the dialog, and clearing it closes
  // the dialog again.
  const [archiving, setArchiving] = useState<Agent>();
  // Each command resolves to its success message.
  const command = useWrite((run: () => Promise<string>) => run(), {
    ...(isEmployee && { errors: ARCHIVE_ERRORS }),
    // The next worker's may be ordered before the list has reloaded.
    concurrent: true,
    onSuccess: (message) => void productToast.success(message),
  });
  // One worker goes by its name and any other number by a count, so three selected workers give
  // the selection text with count 3.
  const namesOf = (workers: readonly Agent[]) =>
    workers.length === 1
      ? (workers[0]?.name ?? "")
      : t("agents.controls.selection", { count: workers.length });

  async function changeEmployees(operation: LifecycleOperation, employees: readonly Agent[]) {
    const result = await api.changeDigitalEmployeeLifecycle(operation, versionsOf(employees));
    // This call reports failure in its result, so the failure is thrown here. Without the throw
    // the callback in `command` would go on to return its success message.
    if (!result.ok) throw new Error(result.code ?? "DIGITAL_EMPLOYEE_ARCHIVE_FAILED");
  }

  async function archive(workers: readonly Agent[]) {
    // Undefined for several workers and for an empty list alike, so both take the batch branch
    // below.
    const only = workers.length === 1 ? workers[0] : undefined;
    // Leaves before the confirmation and the command, because the dialog takes over for this one
    // employee.
    if (only && isEmployee) return setArchiving(only);
    const title = t("agents.controls.archiveTitle", { name: namesOf(workers) });
    if (
      !(await confirm({
        title,
        description: t("agents.controls.archiveHint"),
        confirmLabel: t("agents.controls.archive"),
      }))
    )
      return;
    command.mutate(async () => {
      // After the early return above, `only` can no longer be a digital employee here. Employees
      // reach this callback only through the batch branch.
      if (only) await api.archive(only.id, only.version, kind);
      else
        await (isEmployee ? changeEmployees("batch-archive", workers) : api.archiveMany(versionsOf(workers)));
      return only ? t("agents.notice.archived") : t("agents.notice.archivedMany", { count: workers.length });
    });
  }

  const restore = (workers: readonly Agent[]) =>
    command.mutate(async () => {
      // Several digital employees are restored one after another, each awaited. If the third of
      // five rejects, the first two are already restored and the last two are not attempted.
      if (workers.length > 1 && !isEmployee) await api.restoreMany(versionsOf(workers));
      else for (const { id, version } of workers) await api.restore(id, version, kind);
      return workers.length > 1
        ? t("agents.notice.restoredMany", { count: workers.length })
        : t(`${surfaceOf(kind)}.notice.restored`);
    });

  async function remove(employees: readonly Agent[]) {
    const title = t("digitalEmployees.deleteTitle", { name: namesOf(employees) });
    if (
      !(await confirm({
        title,
        description: t("digitalEmployees.deleteHint"),
        confirmLabel: t("common.delete"),
        dangerous: true,
      }))
    )
      return;
    command.mutate(async () => {
      await changeEmployees(employees.length === 1 ? "delete" : "batch-delete", employees);
      // Runs only after a successful deletion, since changeEmployees throws on a failed result and
      // skips this line.
      onRemoved?.();
      return t("digitalEmployees.notice.removed");
    });
  }

  const duplicate = ({ id }: Agent) =>
    command.mutate(async () => {
      // The copy has to exist before navigating, because the route is built from the id that the
      // call returns.
      navigate(workerRoute({ workerKind: kind, id: await api.duplicate(id) }));
      return t("agents.notice.duplicated");
    });

  async function stop({ id, name }: Agent) {
    const title = t("agents.controls.stopTitle", { name });
    if (
      !(await confirm({
        title,
        description: t("agents.controls.stopHint"),
        confirmLabel: t("agents.controls.stop"),
        dangerous: true,
      }))
    )
      return;
    command.mutate(async () => {
      // The count can be 0 although the menu item needs active executions, since they may end
      // while the confirmation is open. That case gets its own message.
      const count = await api.cancelExecutions(id, kind);
      return count === 0
        ? t("agents.notice.executionsAlreadyStopped")
        : t("agents.notice.executionsCancelled", { count });
    });
  }

  // Each item depends on its own permission. Duplicating is also withheld from digital employees,
  // and stopping appears only while the worker has active executions.
  const menuItems = (worker: Agent) => (
    <>
      {!isEmployee && may(worker, "MANAGE_PERMISSIONS") && (
        <DropdownMenuItem icon={Copy} onSelect={() => duplicate(worker)}>
          {t("agents.controls.duplicate")}
        </DropdownMenuItem>
      )}
      {worker.activeExecutions > 0 && may(worker, "UPDATE") && (
        <DropdownMenuItem icon={CircleStop} onSelect={() => void stop(worker)}>
          {t("agents.controls.stop")}
        </DropdownMenuItem>
      )}
      {may(worker, "ARCHIVE") && (
        <DropdownMenuItem icon={Archive} onSelect={() => void archive([worker])}>
          {t("agents.controls.archive")}
        </DropdownMenuItem>
      )}
      {may(worker, "RESTORE") && (
        <DropdownMenuItem icon={ArchiveRestore} onSelect={() => restore([worker])}>
          {t("agents.controls.restore")}
        </DropdownMenuItem>
      )}
      {may(worker, "DELETE") && (
        <DropdownMenuItem dangerous icon={Trash} onSelect={() => void remove([worker])}>
          {t("common.delete")}
        </DropdownMenuItem>
      )}
    </>
  );

  // The dialog receives `onRemoved` as its `onArchived`, so a page that passes the callback hears
  // of this archiving in the same way as of a deletion.
  const dialog = archiving && (
    <ArchiveEmployeeDialog
      employee={archiving}
      onArchived={onRemoved}
      onClose={() => setArchiving(undefined)}
    />
  );
  // `isPending` belongs to the shared command, so it is true for whichever action is running but
  // not while a confirmation is still open.
  return { archive, restore, remove, menuItems, dialog, isPending: command.isPending };
}
