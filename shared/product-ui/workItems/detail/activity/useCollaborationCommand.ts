import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { toForm, useWorkItemPorts, type FormFields } from "../ports.ts";
import { useDetailScope } from "../scope.ts";

interface CommandOptions {
  /** The caller shows a failure itself. */
  readonly inlineError?: boolean;
  /** For a command whose effect is hard to see. */
  readonly announce?: boolean;
}

export function useCollaborationCommand() {
  const { collaborationAction } = useWorkItemPorts();
  const { collaboration } = useDetailScope();
  return async (
    fields: FormFields & { readonly commentId?: string | undefined },
    options: CommandOptions = {},
  ) => {
    const result = await collaborationAction(undefined, toForm(fields));
    // Also after a failure: it takes back a reaction that was shown at once, and reveals a conflicting edit.
    if (fields.commentId) collaboration.refreshComment(fields.commentId);
    if (result.kind === "error" && !options.inlineError) productToast.error(result.message);
    if (result.kind === "success" && options.announce) productToast.success(result.message);
    return result;
  };
}
