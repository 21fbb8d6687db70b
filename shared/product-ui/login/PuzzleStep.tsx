/*
 * Shows a picture and hands the characters that the user reads in it to onAnswer, once they are
 * cleaned and have a possible length. The picture and the submission come from the parent; only
 * the typed text is kept here. Fetching another picture runs in that same submission under a name
 * of its own, so a failure of either action ends up in the same place.
 */
import type { CodePuzzle } from "@corvane/client-sdk/passwordLogin/types.ts";
import RefreshCw from "lucide-react/icons/refresh-cw";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { useLogin, type Submission } from "./loginContext.ts";
import { LoginStep } from "./LoginStep.tsx";

/**
 * Four to six ASCII letters or digits in either case: "aB3d" passes, while "aB3" and "aB-3d"
 * don't.
 */
const ANSWER = /^[a-z0-9]{4,6}$/i;

interface PuzzleStepProps {
  readonly puzzle: CodePuzzle;
  readonly submission: Submission;
  readonly onAnswer: (code: string) => Promise<void>;
  readonly onAnother: () => Promise<void>;
  readonly onBack: () => void;
  /** The way in for those who can't read the picture. */
  readonly onEmail: (() => void) | undefined;
}

export function PuzzleStep({ puzzle, submission, onAnswer, onAnother, onBack, onEmail }: PuzzleStepProps) {
  const { translate: t } = useLogin();
  const [answer, setAnswer] = useState("");
  // The name of the pending action. The refresh button compares it with "another", so it doesn't
  // turn busy while an answer is being sent.
  const { failure, running, run } = submission;

  const submit = async () => {
    // NFKC turns full-width characters, as some input methods type them, into ASCII ones. Then the
    // spaces go, so "a B 3 d" becomes "aB3d"; the case stays as typed.
    const code = answer.normalize("NFKC").replace(/\s/g, "");
    // Stops before onAnswer is called. The failure table ties this code to the "code" field, which
    // is the one that the input below shows.
    if (!ANSWER.test(code)) throw new Error("PUZZLE_INCOMPLETE");
    await onAnswer(code);
  };
  return (
    <LoginStep
      title={t("login.puzzle.title")}
      intro={t("login.puzzle.intro")}
      back={{ label: t("login.back"), onBack }}
      submitLabel={t("login.submit")}
      submission={submission}
      onSubmit={submit}
      otherWay={onEmail && { label: t("login.puzzle.instead"), onChoose: onEmail }}
    >
      <div className="mb-4 flex items-center gap-2">
        <img
          src={puzzle.image}
          alt={t("login.puzzle.picture")}
          draggable={false}
          // Drawn in dark ink, whatever the page's colours are.
          className="h-16 min-w-0 grow rounded-md border border-line bg-surface object-contain scheme-light"
        />
        <Button
          tone="ghost"
          iconOnly
          aria-label={t("login.puzzle.another")}
          busy={running === "another"}
          onClick={() => void run(onAnother, "another")}
        >
          <RefreshCw aria-hidden="true" className="size-4.5" />
        </Button>
      </div>
      <Field label={t("login.puzzle.label")} error={failure?.field === "code" ? failure.text : undefined}>
        <Input
          autoFocus
          autoComplete="off"
          autoCapitalize="none"
          spellCheck={false}
          className="tracking-widest"
          value={answer}
          onChange={(event) => setAnswer(event.target.value)}
        />
      </Field>
    </LoginStep>
  );
}
