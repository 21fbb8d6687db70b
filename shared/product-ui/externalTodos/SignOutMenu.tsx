/*
 * Offers one menu item that ends the login at a system. Choosing it runs `ask`, and only a
 * confirmed answer starts the `revoke` mutation, which calls the parent's `onRevoke` with the
 * application's id. The outcome is told in a toast: success, an error, or a lasting warning with a
 * retry when the failure code is `COPY_REMAINS`.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { ExternalTodoAuthorization } from "@corvane/client-sdk/externalTodos/records.ts";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { errorMessage } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { todoErrors } from "./drawer/useDecision.ts";

/** This computer's login has ended all the same. */
const COPY_REMAINS = "OSTREL_KELT_WEB_SESSION_SYNC_FAILED";

interface SignOutMenuProps {
  readonly authorization: ExternalTodoAuthorization;
  readonly onRevoke: (applicationId: string) => Promise<unknown>;
}

/** Ends the login at a system, here and where automatic approval uses it. */
export function SignOutMenu({
  authorization: { applicationId, systemName: system, userName },
  onRevoke,
}: SignOutMenuProps) {
  const [t, confirm] = [useTranslate(), useConfirm()];
  // The callbacks can name `revoke` itself because they run only after this assignment is done.
  const revoke = useMutation(() => onRevoke(applicationId), {
    inlineError: true,
    onSuccess: () => productToast.success(t("externalTodos.signedOut", { system })),
    onError(failure) {
      // Every other failure ends here with a plain error toast, so the code below deals with the
      // one partial failure alone.
      if (failureCode(failure) !== COPY_REMAINS)
        return void productToast.error(errorMessage(failure, todoErrors, t));
      // The endless duration keeps the retry within reach. It starts the mutation directly,
      // without a second confirmation, since the member has already agreed to sign out.
      productToast.warning(t("externalTodos.copyRemains", { system }), {
        duration: Infinity,
        closeButton: true,
        action: { label: t("common.retry"), onClick: () => revoke.mutate() },
      });
    },
  });
  async function ask(): Promise<void> {
    const isConfirmed = await confirm({
      title: t("externalTodos.signOutTitle", { system }),
      description: t("externalTodos.signOutDescription"),
      confirmLabel: t("externalTodos.signOut"),
    });
    if (isConfirmed) revoke.mutate();
  }
  return (
    <ActionMenu size="default" busy={revoke.isPending}>
      <DropdownMenuItem onSelect={() => void ask()}>
        {userName ? t("externalTodos.signOutOf", { system, name: userName }) : t("externalTodos.signOut")}
      </DropdownMenuItem>
    </ActionMenu>
  );
}
