import type { LoginPolicy, RememberedLogin } from "@corvane/client-sdk/passwordLogin/types.ts";
import { useEffect, useState } from "react";
import type { PasswordLoginPort } from "./ports.ts";

const nothing: RememberedLogin = {};

/** Whether this computer keeps a password for the account. The lookup waits until the user stops typing. */
export function useSavedPassword(port: PasswordLoginPort, policy: LoginPolicy | undefined, account: string) {
  const [settledAccount, setSettledAccount] = useState(account);
  const [lookup, setLookup] = useState({ account: "", found: nothing });
  useEffect(() => {
    if (!policy) return;
    port.readRemembered(policy, settledAccount).then(
      (found) => setLookup({ account: settledAccount, found }),
      () => setLookup({ account: settledAccount, found: nothing }),
    );
  }, [port, policy, settledAccount]);

  const drop = () => setLookup({ ...lookup, found: { ...lookup.found, hasPassword: false } });
  return {
    /** For when the account name is complete. */
    look: () => setSettledAccount(account),
    canSave: lookup.found.passwordAvailable === true,
    saved: lookup.found.hasPassword === true && lookup.account === account,
    /** It didn't work: the user has to type one, which then takes its place. */
    drop,
    forget: () => {
      drop();
      port.clearRemembered(true).catch(() => undefined);
    },
  };
}
