import { useEffect, useState } from "react";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { useLogin } from "./loginContext.ts";

/** No service makes anyone wait longer; more than this comes from a clock that is wrong. */
const MAX_WAIT_MS = 120_000;

interface ResendCodeProps {
  readonly resendAt: string;
  readonly running: boolean;
  readonly onResend: () => void;
}

/** Counts down until another code may be requested. */
export function ResendCode({ resendAt, running, onResend }: ResendCodeProps) {
  const { translate: t } = useLogin();
  const [now, setNow] = useState(Date.now);
  const [end] = useState(() => Math.min(Date.parse(resendAt), now + MAX_WAIT_MS));
  const seconds = Math.ceil((end - now) / 1000);
  const waiting = seconds > 0;

  useEffect(() => {
    if (!waiting) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [waiting]);

  return (
    <div aria-live="polite">
      {waiting ? (
        <span role="timer" aria-live="off" className="tabular-nums">
          {t("login.code.resendIn", { seconds })}
        </span>
      ) : (
        <TextButton disabled={running} onClick={onResend}>
          {t("login.code.resend")}
        </TextButton>
      )}
    </div>
  );
}
