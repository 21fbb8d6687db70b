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

type Road = "email" | "password" | "recovery";

interface Knowledge {
  readonly policy: LoginPolicy;
  /** The account name that this computer remembers, or nothing. */
  readonly remembered: string;
}

async function learn(port: PasswordLoginPort): Promise<Knowledge> {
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
  const [road, setRoad] = useState<Road>();
  const [account, setAccount] = useState("");
  const [remember, setRemember] = useState<RememberChoice>({});
  const [recovered, setRecovered] = useState(false);
  const tools = useMemo(
    () => ({
      translate,
      describe: (failure: unknown) => describeLoginFailure(failure, translate, resolveError),
    }),
    [translate, resolveError],
  );

  /** Takes in what is known, and answers where to begin with it. */
  const takeIn = ({ policy: loaded, remembered }: Knowledge): Road => {
    setPolicy(loaded);
    setAccount((typed) => typed || remembered);
    return remembered !== "" || !loaded.loginMethods.includes("EMAIL_CODE") ? "password" : "email";
  };
  useEffect(() => {
    // The first to know decides: nothing changes under the user's hands later.
    const start = (first: Road) => setRoad((chosen) => chosen ?? first);
    const timer = setTimeout(start, PATIENCE, "email");
    learn(passwordLogin).then(
      (knowledge) => start(takeIn(knowledge)),
      () => start("email"),
    );
    return () => clearTimeout(timer);
  }, [passwordLogin]);

  const allows = (method: LoginMethod) => policy?.loginMethods.includes(method) ?? true;
  const choose = (next: Road) => {
    setRoad(next);
    // It may have failed only because the network wasn't there yet.
    if (!policy) learn(passwordLogin).then(takeIn, () => undefined);
  };
  const shared = { account, onAccountChange: setAccount };
  const notice: Notice | undefined = recovered
    ? { tone: "success", text: translate("login.recovery.done") }
    : initialError === undefined
      ? undefined
      : { tone: "warning", text: initialError };

  const roads = {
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
          <StartPanel className={road ? "animate-appear" : "invisible"}>{road && roads[road]()}</StartPanel>
        }
      >
        <p className="mt-1.5 text-balance text-muted">{translate("login.promise")}</p>
      </StartLayout>
    </LoginContext>
  );
}
