import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import type {
  AutomationBindingStore,
  AutomationWorkspaceConversationBinding,
} from "../../main/automations/scope.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readTextIfPresent } from "../files/readText.ts";

const INVALID = "AUTOMATION_WORKSPACE_BINDING_INVALID";

const text = (maximum: number) =>
  z
    .string()
    .check(
      z.refine((value) => value.length <= maximum && value.trim() !== "" && !hasControlCharacter(value)),
    );

const bindingSchema = z.lazy(() =>
  z.strictObject({
    workspaceId: text(160),
    actorId: text(160),
    automationId: text(160),
    directory: text(4096),
    bookmark: text(65_536),
  }),
);

const documentSchema = z.lazy(() =>
  z.object({ schemaVersion: z.literal(1), bindings: z.array(bindingSchema) }),
);

type Binding = AutomationWorkspaceConversationBinding;

/** A damaged file stops every access until it is removed: it is never replaced silently. */
export class JsonAutomationWorkspaceConversationStore implements AutomationBindingStore {
  readonly #file: string;
  readonly #inTurn = createSerialQueue();

  constructor(file: string) {
    this.#file = file;
  }

  async load(workspaceId: string, actorId: string, automationId: string): Promise<Binding | undefined> {
    const bindings = await this.list(workspaceId, actorId);
    return bindings.find((binding) => binding.automationId === automationId);
  }

  async list(workspaceId: string, actorId: string): Promise<Binding[]> {
    const bindings = await this.#inTurn(() => this.#read());
    return bindings.filter((binding) => binding.workspaceId === workspaceId && binding.actorId === actorId);
  }

  async save(binding: Binding): Promise<void> {
    const { workspaceId, actorId, automationId, directory, bookmark } = binding;
    const saved = parse(bindingSchema, { workspaceId, actorId, automationId, directory, bookmark }, INVALID);
    await this.#replace(saved, [saved]);
  }

  async delete(workspaceId: string, actorId: string, automationId: string): Promise<void> {
    await this.#replace({ workspaceId, actorId, automationId }, []);
  }

  /** What the member has in the workspace. */
  deleteAll(workspaceId: string, actorId: string): Promise<void> {
    return this.#inTurn(async () => {
      const bindings = await this.#read();
      const others = bindings.filter((each) => each.workspaceId !== workspaceId || each.actorId !== actorId);
      if (others.length < bindings.length) await this.#write(others);
    });
  }

  #replace(
    { workspaceId, actorId, automationId }: Pick<Binding, "workspaceId" | "actorId" | "automationId">,
    added: readonly Binding[],
  ): Promise<void> {
    return this.#inTurn(async () => {
      const others = (await this.#read()).filter(
        (each) =>
          each.workspaceId !== workspaceId || each.actorId !== actorId || each.automationId !== automationId,
      );
      await this.#write([...others, ...added]);
    });
  }

  #write(bindings: readonly Binding[]): Promise<void> {
    return writeFileAtomically(this.#file, `${JSON.stringify({ schemaVersion: 1, bindings })}\n`);
  }

  async #read(): Promise<Binding[]> {
    const content = await readTextIfPresent(this.#file);
    return content === undefined ? [] : parse(documentSchema, JSON.parse(content), INVALID).bindings;
  }
}
