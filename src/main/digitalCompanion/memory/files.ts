/*
 * Moves the memory in and out as files: an export to Markdown, an import chosen in a dialog, and
 * an import asked for by an agent. Both imports have two steps, a preview that prepares the facts
 * and a later call that commits them by import id. The same origin, either the settings or one
 * workbench binding, has to be given in both steps. As a dialog or a read can take long, the login
 * is checked again after such waits.
 */
import { randomUUID } from "node:crypto";
import { formatCompanionMemoryMarkdown } from "@corvane/client-sdk/digitalCompanion/memory/markdownFile.ts";
import { visibleActiveMemories } from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { MemoryImportOutcome, MemoryImportPreview } from "../../../shared/digitalCompanion/types.ts";
import {
  beginFileSelectionPhase,
  type FileSelectionDiagnostic,
} from "../../../shared/files/fileSelection.ts";
import { sameLogicalSession } from "../../identity/auth/records.ts";
import { localLogin } from "../../identity/localScope.ts";
import { assertWorkbenchAuthentication, currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { CompanionFrame } from "../frame.ts";
import type { CompanionScope, MemoryFileSelection } from "../ports.ts";
import { requireScopeIdentifier, safeFileName } from "../conversations/sessions.ts";
import type { ConfirmFacts } from "./tools.ts";
import { identityChanged, INVALID, memoryImports, SETTINGS } from "./preparedImports.ts";

/** The memory as a file that the member keeps, and files that they bring. */
export function memoryFiles(frame: CompanionFrame) {
  const { files, identity } = frame;
  const { assertSame, prepare, factsOf, commit } = memoryImports(frame);

  /** For calls of an agent, which work for the owner of its session. */
  async function workbenchScope(workspaceId: string, bindingId: string): Promise<CompanionScope> {
    requireScopeIdentifier(bindingId, INVALID);
    const scope = await frame.scope(workspaceId);
    assertWorkbenchAuthentication(scope.actorId, scope.sessionId);
    // The owner is compared only when the call runs with a workbench access. Without one, the
    // check of the authentication above has to do.
    const owner = currentWorkbenchAccess()?.owner;
    if (owner && !sameWorkbenchOwner(owner, scope)) throw identityChanged();
    return scope;
  }

  // A failure that already carries the `INVALID` code goes on unchanged. Others get one common
  // code, with the original kept as the cause.
  async function readSelection(selection: MemoryFileSelection): Promise<string> {
    try {
      return await selection.read();
    } catch (failure) {
      if (failureCode(failure) === INVALID) throw failure;
      throw new Error("DIGITAL_COMPANION_MEMORY_IMPORT_READ_FAILED", { cause: failure });
    }
  }

  return {
    async exportMemory(workspaceId: string): Promise<boolean> {
      const scope = await frame.scope(workspaceId);
      // The record is loaded through synchronisation first, and what is written is limited to the
      // active facts visible in this scope.
      const { record } = await frame.loadSynchronized(scope);
      const t = createTranslator(scope.locale);
      const title = t("desktop.digitalCompanion.memoryExportTitle", { name: record.name });
      const suffix = t("desktop.digitalCompanion.memoryFileSuffix");
      return files.save({
        content: formatCompanionMemoryMarkdown(
          visibleActiveMemories(record, scope, frame.now()),
          title,
          scope.locale,
        ),
        suggestedFileName: `${safeFileName(record.name)}-${suffix}.md`,
      });
    },

    async pickMemoryImport(workspaceId: string): Promise<MemoryImportPreview | undefined> {
      // `bind` keeps `files` as `this` when the method is called on its own. Where there is no
      // picker the result is undefined, and the import is refused before any phase begins.
      const pick = files.pick?.bind(files);
      if (!pick) throw new Error("DIGITAL_COMPANION_MEMORY_IMPORT_UNAVAILABLE");
      requireScopeIdentifier(workspaceId, "DIGITAL_COMPANION_WORKSPACE_INVALID");
      // One id for the whole import, so that the reports of its phases can be put together.
      const operationId = randomUUID();

      async function phase<Result>(
        name: FileSelectionDiagnostic["phase"],
        work: () => Promise<Result>,
      ): Promise<Result> {
        const report = files.reportSelection?.bind(files);
        const end = beginFileSelectionPhase(report, operationId, "companion-memory", name);
        try {
          const result = await work();
          // Undefined counts as canceled, which is what a dialog closed without a choice returns.
          // Work run in a phase must therefore return a value when it succeeds.
          end(result === undefined ? "canceled" : "completed");
          return result;
        } catch (failure) {
          end("failed");
          throw failure;
        }
      }

      // The login is noted before the dialog opens, since the member may sign out or change while
      // it is open. The later steps are held against this one.
      const login = await phase("local-session", () => localLogin(identity, identityChanged));
      const selection = await phase("dialog", () =>
        pick().catch((failure: unknown) => {
          throw new Error("DIGITAL_COMPANION_MEMORY_IMPORT_PICK_FAILED", { cause: failure });
        }),
      );
      if (!selection) return undefined;
      const scope = await phase("authorization", async () => {
        await login.verify();
        const resolved = await frame.scope(workspaceId);
        // The scope is resolved anew after the dialog, and might belong to another session than
        // the one that opened it.
        if (!sameLogicalSession(login, resolved)) throw identityChanged();
        return resolved;
      });
      const text = await phase("read", () => readSelection(selection));
      return phase("preview", async () => {
        await login.verify();
        const preview = await prepare(scope, selection.fileName, text, SETTINGS);
        // Checked once more because preparing also waits: a preview isn't handed out if the login
        // has changed in between.
        await login.verify();
        return preview;
      });
    },

    importMemory: (workspaceId: string, importId: string, excludedIndexes: readonly number[] = []) =>
      commit(workspaceId, importId, excludedIndexes, SETTINGS),

    async previewWorkbenchMemoryImport(
      workspaceId: string,
      selection: MemoryFileSelection,
      bindingId: string,
    ): Promise<MemoryImportPreview> {
      const scope = await workbenchScope(workspaceId, bindingId);
      const text = await selection.read();
      // Reading may have taken a while, so the scope is compared again before anything is prepared
      // for it.
      await assertSame(scope);
      return prepare(scope, selection.fileName, text, `workbench:${bindingId}`);
    },

    async importWorkbenchMemory(
      workspaceId: string,
      importId: string,
      bindingId: string,
      confirm: ConfirmFacts,
    ): Promise<MemoryImportOutcome> {
      // Called for its checks alone; `commit` is given the workspace and not this scope.
      await workbenchScope(workspaceId, bindingId);
      const facts = factsOf(importId, `workbench:${bindingId}`);
      // Confirming comes before the commit, so if `confirm` rejects, nothing is committed. Without
      // prepared facts there is nothing to confirm, and `commit` deals with the id.
      if (facts) await confirm(facts);
      return (await commit(workspaceId, importId, [], `workbench:${bindingId}`)).outcome;
    },
  };
}
