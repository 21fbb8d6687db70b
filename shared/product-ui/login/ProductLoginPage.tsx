/*
 * Shows the login page and switches between its three forms: e-mail code, password and password
 * recovery. On mount it loads the policy and the remembered account against a timer; the first to
 * finish picks the opening form, and until then the panel is invisible. The account name, the
 * policy and the remember choice are held here, so they survive a change of form. Translation and
 * failure wording reach the forms through LoginContext.
 */
import type { LoginMethod, LoginPolicy, RememberedLogin } from "@corvane/client-sdk/passwordLogin/types.ts";
import type { Translate } from "@corvane/localization";
import { useEffect, useMemo, useState } from "react";
import { StartLayout } from "../start/StartLayout.tsx";
import { StartPanel } from "../start/StartPanel.tsx";
import { EmailLogin } from "./EmailLogin.tsx";
import { describeLoginFailure } from "./failures.ts";
import { LoginContext } from "./loginContext.ts";
import type { Notice } from "./LoginStep.tsx";
import { PasswordLogin } from "./PasswordLogin.tsx";
import { PasswordRecovery } from "./PasswordRecovery.tsx";
import type { EmailCodePort, PasswordLoginPort, RememberChoice } from "./ports.ts";

/** How long the form waits for what the service and this computer know of the user. */
const PATIENCE = 800;

type LoginView = "email" | "password" | "recovery";

interface LoginInfo {
  readonly policy: LoginPolicy;
  /** The account name that this computer remembers, or nothing. */
  readonly remembered: string;
}

/**
 * Without a policy the whole load rejects, but a failed read of the remembered login only counts
 * as nothing remembered. The two can't run side by side, because the read takes the policy.
 */
async function loadLoginInfo(port: PasswordLoginPort): Promise<LoginInfo> {
  const policy = await port.loadPolicy();
  const login: RememberedLogin = await port.readRemembered(policy).catch(() => ({}));
  return { policy, remembered: login.username ?? "" };
}

export interface ProductLoginPageProps {
  readonly translate: Translate;
  /** Why the user is here again. */
  readonly initialError?: string;
  readonly passwordLogin: PasswordLoginPort;
  readonly emailCode: EmailCodePort;
  /** The sentence for a failure that isn't one of the password login's own. */
  readonly resolveError: (failure: unknown) => string;
}

export function ProductLoginPage({
  translate,
  initialError,
  passwordLogin,
  emailCode,
  resolveError,
}: ProductLoginPageProps) {
  const [policy, setPolicy] = useState<LoginPolicy>();
  const [view, setView] = useState<LoginView>();
  const [account, setAccount] = useState("");
  const [remember, setRemember] = useState<RememberChoice>({});
  const [recovered, setRecovered] = useState(false);
  // Memoized because it is the context value: a new object on each render would render all its
  // consumers again, and useSubmission would describe its failure anew.
  const tools = useMemo(
    () => ({
      translate,
      describe: (failure: unknown) => describeLoginFailure(failure, translate, resolveError),
    }),
    [translate, resolveError],
  );

  /** Applies the loaded policy and remembered login, and returns the initial view. */
  const applyLoginInfo = ({ policy: loaded, remembered }: LoginInfo): LoginView => {
    setPolicy(loaded);
    // The load may end after the timer has opened the form. If the user has typed "ann" by then,
    // that stays and the remembered name is dropped.
    setAccount((typed) => typed || remembered);
    // With nothing remembered and both methods allowed, this gives "email". A remembered name, or
    // a policy without EMAIL_CODE, gives "password".
    return remembered !== "" || !loaded.loginMethods.includes("EMAIL_CODE") ? "password" : "email";
  };
  useEffect(() => {
    // The first to know decides: nothing changes under the user's hands later.
    const start = (first: LoginView) => setView((chosen) => chosen ?? first);
    // The third argument is handed to start, so after 800 ms without an answer the e-mail form
    // opens.
    const timer = setTimeout(start, PATIENCE, "email");
    // Even when the timer has won, applyLoginInfo still stores the policy and fills an empty
    // account field; only its choice of view is ignored by start.
    loadLoginInfo(passwordLogin).then(
      (info) => start(applyLoginInfo(info)),
      () => start("email"),
    );
    return () => clearTimeout(timer);
  }, [passwordLogin]);

  // While no policy is known, both methods count as allowed, so a failed load doesn't take a way
  // in from the user.
  const allows = (method: LoginMethod) => policy?.loginMethods.includes(method) ?? true;
  const choose = (next: LoginView) => {
    // Replaces the view outright, unlike start, because the user asked for it. The view that
    // applyLoginInfo returns in the retry goes unused for the same reason.
    setView(next);
    // It may have failed only because the network wasn't there yet.
    if (!policy) loadLoginInfo(passwordLogin).then(applyLoginInfo, () => undefined);
  };
  const shared = { account, onAccountChange: setAccount };
  // A finished recovery outranks the initial error. Nothing sets the flag back, so the notice
  // stays for both forms that take it.
  const notice: Notice | undefined = recovered
    ? { tone: "success", text: translate("login.recovery.done") }
    : initialError === undefined
      ? undefined
      : { tone: "warning", text: initialError };

  // Plain functions that are called during render, so only the chosen form is built. Used as
  // component types, they would be new on every render, and React would remount the form and lose
  // its state.
  const views = {
    email: () => (
      <EmailLogin
        {...shared}
        port={emailCode}
        notice={notice}
        onPassword={allows("ACCOUNT_PASSWORD") ? () => choose("password") : undefined}
      />
    ),
    password: () => (
      <PasswordLogin
        {...shared}
        port={passwordLogin}
        policy={policy}
        remember={remember}
        onRememberChange={setRemember}
        notice={notice}
        onForgotten={() => choose("recovery")}
        onEmail={allows("EMAIL_CODE") ? () => choose("email") : undefined}
      />
    ),
    recovery: () => (
      <PasswordRecovery
        {...shared}
        port={passwordLogin}
        policy={policy}
        remember={remember}
        onBack={() => choose("password")}
        onRecovered={() => {
          // The flag has to live in this component, since the next line replaces the recovery form
          // and its state goes with it.
          setRecovered(true);
          choose("password");
        }}
      />
    ),
  };
  return (
    <LoginContext value={tools}>
      <StartLayout
        panel={
          <StartPanel className={view ? "animate-appear" : "invisible"}>{view && views[view]()}</StartPanel>
        }
      >
        <p className="mt-1.5 text-balance text-muted">{translate("login.promise")}</p>
      </StartLayout>
    </LoginContext>
  );
}
