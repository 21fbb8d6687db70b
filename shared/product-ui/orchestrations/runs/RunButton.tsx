/*
 * Offers a button that starts a run and a menu entry that starts it for debugging, with a form in
 * a popover when something has to be asked first. The state belongs to the runs object: a question
 * opens the popover, and its absence closes it. StartForm copies the answers from the question,
 * reports each change through keep and hands the complete set to answer. An incomplete form is not
 * sent; it shows its errors and moves the focus to the first one.
 */
import { isEntryInputComplete } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import Bug from "lucide-react/icons/bug";
import ChevronDown from "lucide-react/icons/chevron-down";
import Play from "lucide-react/icons/play";
import { useState } from "react";
import { flushSync } from "react-dom";
import { Button } from "../../components/buttons/Button.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "../../components/overlays/Popover.tsx";
import { ariaShortcut, shortcutName } from "../../components/text/shortcutName.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { EntryInputFields } from "./entry/EntryInputFields.tsx";
import type { RunQuestion, Runs } from "./useRuns.ts";

/**
 * The part of a question that the form can change; the entry, the variables and isDebug stay as
 * they were asked.
 */
type Given = Pick<RunQuestion, "value" | "debug">;

function StartForm({
  question,
  onChange,
  onStart,
}: {
  readonly question: RunQuestion;
  /**
   * Called on each edit, before anything is submitted.
   */
  readonly onChange: Runs["keep"];
  /**
   * Called on submit, and only once the input is complete.
   */
  readonly onStart: Runs["answer"];
}) {
  const t = useTranslate();
  const { entry, isDebug } = question;
  // The question seeds this state at the first render only. Later edits live here and are passed
  // up, so a question that changes while the form stays mounted does not overwrite what was typed.
  const [{ value, debug }, setGiven] = useState<Given>(question);
  // Set by the first failed submit and never reset here, so an untouched form does not greet
  // anybody with errors.
  const [isChecked, setChecked] = useState(false);
  // Lays the changed part over the current one and gives the same result to the local state and to
  // the owner. Both need the whole pair: a change of value alone must carry the old debug along.
  const change = (next: Partial<Given>) => {
    const given = { value, debug, ...next };
    setGiven(given);
    onChange(given.value, given.debug);
  };
  const { allowSideEffects, variableOverrides } = debug;
  const setVariable = (name: string, text: string) => {
    // Takes the name out first, so that an emptied field leaves no override at all, not an empty
    // one. From A=1 and B=2, clearing A leaves B=2, while typing 3 gives B=2 and A=3. The old
    // object is not altered.
    const { [name]: _former, ...others } = variableOverrides;
    change({ debug: { ...debug, variableOverrides: text === "" ? others : { ...others, [name]: text } } });
  };
  return (
    <form
      noValidate
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        // Checks the input alone; the debug choices cannot hold back a start.
        if (isEntryInputComplete(entry, value.input, value.fields, value.files)) return onStart(value, debug);
        // Renders at once. With an ordinary update the fields would not be marked as invalid yet
        // when the next lines look for the first of them, and the focus would stay where it is.
        flushSync(() => setChecked(true));
        // In a long form it may be out of view.
        event.currentTarget.querySelector<HTMLElement>("[aria-invalid=true]")?.focus();
      }}
    >
      <EntryInputFields
        entry={entry}
        value={value}
        onChange={(next) => change({ value: next })}
        isChecked={isChecked}
      />
      {isDebug && (
        <div className="mb-4">
          <p className="mb-2 text-sm text-muted">
            {t("orchestration.run.debugHint")} {t("orchestration.run.debugReaders")}
          </p>
          <Checkbox
            checked={allowSideEffects}
            onCheckedChange={(isAllowed) => change({ debug: { ...debug, allowSideEffects: isAllowed } })}
          >
            {t("orchestration.run.allowSideEffects")}
          </Checkbox>
          {question.variables.length > 0 && (
            <details className="mt-3">
              <summary className="cursor-pointer text-sm text-muted">
                {t("orchestration.run.variableOverrides")}
              </summary>
              <div className="grid gap-2 pt-2">
                {question.variables.map((name) => (
                  <Field key={name} label={name}>
                    <Input
                      spellCheck={false}
                      placeholder={t("orchestration.run.storedValue")}
                      value={ownValue(variableOverrides, name) ?? ""}
                      onValueChange={(text) => setVariable(name, text)}
                    />
                  </Field>
                ))}
              </div>
            </details>
          )}
        </div>
      )}
      <Button type="submit" tone="primary" icon={isDebug ? Bug : Play} className="w-full">
        {t(isDebug ? "orchestration.run.debug" : "orchestration.run.start")}
      </Button>
    </form>
  );
}

/** Starts the flow, after asking for what it wants to know. */
export function RunButton({ runs }: { readonly runs: Runs }) {
  const t = useTranslate();
  // The popover has no open state of its own: closing it calls dismiss, and it goes away when the
  // question does. Since StartForm is rendered only with a question, a new one after that starts
  // with fresh state.
  const { question, isPending, tools, dismiss, askForDebug, keep, answer } = runs;
  return (
    <Popover open={question !== undefined} onOpenChange={(isOpen) => !isOpen && dismiss()}>
      <PopoverAnchor asChild>
        <div className="flex shrink-0">
          <Button
            tone="primary"
            icon={Play}
            busy={isPending}
            title={`${t("orchestration.run.start")} (${shortcutName("Ctrl+Enter")})`}
            aria-description=""
            aria-keyshortcuts={ariaShortcut("Ctrl+Enter")}
            className="rounded-r-none"
            onClick={tools.run}
          >
            {t("orchestration.run.start")}
          </Button>
          <DropdownMenu>
            <DropdownMenuTrigger
              variant="primary"
              icon={ChevronDown}
              aria-label={t("common.moreActions")}
              className="rounded-l-none border-l border-on-accent/30 px-1.5"
            />
            <DropdownMenuContent
              align="end"
              // Otherwise the button takes the focus back from the form, which closes it.
              onCloseAutoFocus={(event) => question && event.preventDefault()}
            >
              <DropdownMenuItem icon={Bug} onSelect={askForDebug}>
                {t("orchestration.run.debug")}
              </DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
        </div>
      </PopoverAnchor>
      <PopoverContent
        align="end"
        className="w-88 overflow-y-auto p-4"
        aria-label={t("orchestration.run.start")}
      >
        {question && <StartForm question={question} onChange={keep} onStart={answer} />}
      </PopoverContent>
    </Popover>
  );
}
