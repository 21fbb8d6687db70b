/*
 * Turns lent registrations into records that carry a credential, for the length of one consumer
 * call. Each loan is taken inside the callback of the one before it, the primary first, and the
 * consumer runs in the innermost callback.
 */
import type { LentRegistration } from "../../runtimeIdentity/supervisor/supervisor.ts";
import type { RequesterRuntimeCredential } from "../hostPort.ts";
import { requesterRuntimeIdentity } from "../snapshot.ts";

export interface LentRegistrations extends LentRegistration {
  readonly additionalRegistrations?: readonly LentRegistration[];
}

/** Nests the loans, so that every credential is held exactly while the consumer runs. */
export function withDaemonCredentials<Result>(
  registration: LentRegistrations,
  serverUrl: string,
  consumer: (
    primary: RequesterRuntimeCredential,
    additional: readonly RequesterRuntimeCredential[],
  ) => Promise<Result>,
): Promise<Result> {
  const borrow = (lent: LentRegistration, next: (record: RequesterRuntimeCredential) => Promise<Result>) =>
    lent.useCredential((credential) =>
      next({ ...requesterRuntimeIdentity(lent), actorId: lent.actorId, serverUrl, credential }),
    );

  return borrow(
    registration,
    function borrowRest(primary, held: RequesterRuntimeCredential[] = []): Promise<Result> {
      // The number of records held is the index of the next loan. With two additional
      // registrations, held grows from 0 to 2; index 2 finds nothing, so the consumer runs.
      const lent = registration.additionalRegistrations?.[held.length];
      return lent
        ? borrow(lent, (record) => borrowRest(primary, [...held, record]))
        : consumer(primary, held);
    },
  );
}
