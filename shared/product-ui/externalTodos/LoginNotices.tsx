/*
 * Renders a warning for each system that can't be reached or needs a login. The login button
 * passes the application's id and its own position on the screen to onAuthorize through a
 * mutation, whose pending inputs in turn mark the matching button as busy.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import {
  isUsableAuthorization,
  type ExternalTodoAuthorization,
} from "@corvane/client-sdk/externalTodos/records.ts";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { todoErrors } from "./drawer/useDecision.ts";

/** Where on the window something began, for the message that flies from there. */
export interface ScreenPoint {
  readonly x: number;
  readonly y: number;
}

interface LoginNoticesProps {
  readonly authorizations: readonly ExternalTodoAuthorization[];
  readonly onAuthorize: (applicationId: string, origin: ScreenPoint) => Promise<unknown>;
  readonly className?: string;
}

/** One line for each system whose to-dos can't be read now, with what helps. */
export function LoginNotices({ authorizations, onAuthorize, className }: LoginNoticesProps) {
  const t = useTranslate();
  const format = useFormat();
  // Pending inputs are compared by application id, so logins to several systems can run at once
  // and each button shows only its own.
  const authorize = useMutation(
    async ({ id, origin }: { readonly id: string; readonly origin: ScreenPoint }) => {
      // A cancelled login counts as finished without an error; other failures are thrown on for
      // the mutation to report.
      await onAuthorize(id, origin).catch((failure: unknown) => {
        // Whoever closes the login's window knows that.
        if (failureCode(failure) !== "OSTREL_KELT_AUTHORIZATION_CANCELLED") throw failure;
      });
    },
    { errors: todoErrors, concurrent: true },
  );
  return authorizations.map((authorization) => {
    const { applicationId, systemName: system, status, isUnreachable, lastSyncedAt } = authorization;
    // Tested before the login, so an unreachable system gets a line without a button even if its
    // login has also expired.
    if (isUnreachable)
      return (
        <Alert key={applicationId} tone="warning" className={className}>
          {lastSyncedAt
            ? t("externalTodos.unreachableSince", { system, time: format.dateTime(lastSyncedAt) })
            : t("externalTodos.unreachable", { system })}
        </Alert>
      );
    // A usable login needs no line.
    if (isUsableAuthorization(authorization)) return undefined;
    return (
      <Alert
        key={applicationId}
        tone="warning"
        className={className}
        action={
          <Button
            size="compact"
            busy={authorize.pendingInputs.some(({ id }) => id === applicationId)}
            onClick={({ currentTarget }) => {
              // Measured at the click, since the layout may move later. The origin is the button's
              // centre: left 100 and width 80 give x 140.
              const { left, top, width, height } = currentTarget.getBoundingClientRect();
              authorize.mutate({
                id: applicationId,
                origin: { x: left + width / 2, y: top + height / 2 },
              });
            }}
          >
            {t(status === "EXPIRED" ? "externalTodos.signInAgain" : "externalTodos.signIn")}
          </Button>
        }
      >
        {t(status === "EXPIRED" ? "externalTodos.loginExpired" : "externalTodos.loginNeeded", { system })}
      </Alert>
    );
  });
}
