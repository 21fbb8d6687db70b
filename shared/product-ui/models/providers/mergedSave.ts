import type { Translate } from "@corvane/localization";
import { errorMessage } from "../../data/errorMessage.ts";
import type { useSharedEdit } from "../../data/useSharedEdit.ts";
import type { ModelProviderAction } from "../records.ts";

type Write<Shown, Fields extends object> = ReturnType<typeof useSharedEdit<Shown, Fields>>;

/** Sends what its user has changed, on top of the newest configuration, for a form that `describe` turns into data. */
export const mergedSave =
  <Shown, Fields extends object>(
    write: Write<Shown, Fields>,
    send: ModelProviderAction,
    describe: (fields: Fields, newest: Shown) => FormData,
    t: Translate,
  ): ModelProviderAction =>
  /** `given` may carry what was decided since about agents that use the models. */
  (given) =>
    write(async (fields, newest) => {
      const data = describe(fields, newest);
      const confirmation = given.get("impactConfirmation");
      if (confirmation !== null) data.set("impactConfirmation", confirmation);
      const result = await send(data);
      if (result.isVersionConflict) throw new Error("VERSION_CONFLICT");
      return result;
    }).catch((failure: unknown) => ({ kind: "error", message: errorMessage(failure, undefined, t) }));
