/*
 * Edits a new suite of test cases in a dialog and saves it through the orchestration API. The
 * cases live here as drafts: they start from saved cases or an example, can be replaced by a
 * generated set, and are turned back into real cases only on saving. The drafts go together with a
 * base, the definition version and contract digest they were made for, which is sent along when
 * the suite is created. Generating and saving are separate mutations, and saving is disabled while
 * generation is pending.
 */
import { ORCHESTRATION_CONTRACT_DIGEST } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import {
  orchestrationTestSuiteRules,
  testCases,
  validateOrchestrationSuiteOperation,
  type OrchestrationTestCase,
  type TestSuiteProposal,
} from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import { describeEntryInput } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import ChevronDown from "lucide-react/icons/chevron-down";
import ChevronRight from "lucide-react/icons/chevron-right";
import Plus from "lucide-react/icons/plus";
import WandSparkles from "lucide-react/icons/wand-sparkles";
import X from "lucide-react/icons/x";
import { useEffect, useMemo, useRef, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { caseForm, caseOfDraft, draftOfCase, newCase, type CaseDraft } from "./caseDrafts.ts";
import { CaseFields } from "./CaseFields.tsx";

/**
 * Limits both how many saved cases are taken over and how many can be added by hand.
 */
const { maxCases } = orchestrationTestSuiteRules;

interface SuiteEditorProps {
  readonly definition: OrchestrationDefinition;
  /** Kept from debug runs. */
  readonly savedCases: readonly OrchestrationTestCase[];
  /**
   * Called with the new suite's id after a successful save, not when the cases turn out to be
   * invalid.
   */
  readonly onSaved: (suiteId: string) => void;
  readonly onClose: () => void;
}

/** Tests are written by hand, or generated and then looked over. */
export function SuiteEditor({
  definition: { id: orchestrationId, version: definitionVersion, nodes },
  savedCases,
  onSaved,
  onClose,
}: SuiteEditorProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  const [prompt, setPrompt] = useState("");
  // The same form description is used to read cases into drafts and to write them back, so both
  // directions agree on which inputs have a field.
  const entry = useMemo(() => caseForm(describeEntryInput(nodes)), [nodes]);
  // Runs on the first render only, so saved cases that arrive later do not overwrite what is being
  // edited. Saved cases beyond maxCases are dropped. There is at least one draft from the start.
  const [cases, setCases] = useState<readonly CaseDraft[]>(() =>
    savedCases.length > 0
      ? savedCases.slice(0, maxCases).map((each) => draftOfCase(each, entry))
      : [newCase(entry, nodes, t("orchestration.suite.example"))],
  );
  // One case is unfolded at a time, the first to begin with. Undefined means that all are folded.
  const [openId, setOpenId] = useState(cases[0]?.id);
  // Set when a save finds a case that does not parse. It also makes the open case point out a
  // missing name.
  const [isInvalid, setInvalid] = useState(false);
  // Edits to the cases go through here so that the message about invalid cases disappears as soon
  // as something changes. Calling setCases alone would leave it standing.
  const change = (next: readonly CaseDraft[]) => {
    setCases(next);
    setInvalid(false);
  };
  // Starts with the version the dialog was opened on and is not moved along when the definition
  // changes. Only a generated proposal replaces it, together with its cases.
  const [base, setBase] = useState<Omit<TestSuiteProposal, "cases">>({
    baseVersion: definitionVersion,
    contractDigest: ORCHESTRATION_CONTRACT_DIGEST,
  });
  /** Saving the same cases again repeats the same request. */
  const request = useRef<{ readonly source: string; readonly id: string }>(undefined);
  // Lets a generation that is still waiting see the present state. Its own closure keeps the
  // values from when it was started.
  const latest = useRef({ isOpen: true, definitionVersion });
  // The cleanup also runs when the version changes, but then the effect runs again directly and
  // sets isOpen back to true. It stays false only after unmounting.
  useEffect(() => {
    latest.current = { isOpen: true, definitionVersion };
    return () => {
      latest.current = { ...latest.current, isOpen: false };
    };
  }, [definitionVersion]);

  // STALE is a code thrown below and gets its own text. Other failures are left to
  // failureSentence, with a general text handed to it as well.
  const errors = (failure: unknown) => {
    const code = failure instanceof Error ? failure.message : "";
    return code === "STALE"
      ? t("orchestration.suite.stale")
      : failureSentence(failure, t, t("orchestration.suite.failed"));
  };
  const generation = useMutation(
    async () => {
      // Taken before the request, so that the reply can be compared with the version it was asked
      // for.
      const expectedVersion = definitionVersion;
      const operation = { type: "GENERATE", expectedVersion, prompt } as const;
      const { proposal } = await api.testSuite(orchestrationId, operation, locale);
      // The dialog was closed in the meantime, so the reply is dropped without an error.
      if (!latest.current.isOpen) return;
      // Started on version 4 with the definition now at 5, the first comparison fails. A reply
      // without a proposal fails the second, because undefined equals no version.
      const isCurrent =
        latest.current.definitionVersion === expectedVersion &&
        proposal?.baseVersion === expectedVersion &&
        proposal.contractDigest === ORCHESTRATION_CONTRACT_DIGEST;
      if (!isCurrent) throw new Error("STALE");
      const { cases: generated, ...stamp } = proposal;
      // Checks the generated cases as if they were being created. The result is ignored, so only a
      // throw stops the steps below, and the random id is used for nothing else.
      validateOrchestrationSuiteOperation({
        type: "CREATE",
        id: crypto.randomUUID(),
        expectedVersion,
        contractDigest: stamp.contractDigest,
        cases: generated,
      });
      // State is touched only after the checks above, so a rejected proposal leaves the previous
      // cases and base as they were. From here on the generated cases replace all drafts.
      setBase(stamp);
      const drafts = generated.map((each) => draftOfCase(each, entry));
      change(drafts);
      setOpenId(drafts[0]?.id);
    },
    { errors },
  );
  const saving = useMutation(
    async () => {
      const { baseVersion, contractDigest } = base;
      // A draft whose extra inputs are not valid JSON becomes undefined, which then fails to parse
      // below.
      const written = cases.map((draft) => caseOfDraft(draft, entry));
      const operation = tryParse(testCases, written);
      if (!operation) {
        // The list is parsed as a whole first. Parsing the cases singly finds the first bad one,
        // which is unfolded. If each passes alone, the index is -1 and none is opened.
        const incomplete = written.findIndex((each) => !tryParse(testCases, [each]));
        setOpenId(cases[incomplete]?.id);
        setInvalid(true);
        // The mutation still counts as a success, and the missing id tells onSuccess to do
        // nothing.
        return undefined;
      }
      const source = JSON.stringify([baseVersion, contractDigest, operation]);
      // A retry after a failure sends the same id as long as base and cases are equal. Changing
      // one expected value changes the source and so brings a new id.
      if (request.current?.source !== source) request.current = { source, id: crypto.randomUUID() };
      const { suite } = await api.testSuite(
        orchestrationId,
        {
          type: "CREATE",
          id: request.current.id,
          expectedVersion: baseVersion,
          contractDigest,
          cases: operation,
        },
        locale,
      );
      // A reply without a suite is treated as a failure, so the dialog stays open with the drafts
      // in it.
      if (!suite) throw new Error("INVALID");
      return suite.suite.id;
    },
    {
      invalidates: [[ORCHESTRATIONS, "suites", orchestrationId]],
      inlineError: true,
      errors,
      onSuccess(suiteId) {
        if (!suiteId) return;
        productToast.success(t("orchestration.suite.saved"));
        onSaved(suiteId);
      },
    },
  );
  // The message about invalid cases takes precedence over an error from the last save. The remove
  // button is disabled for the last case.
  return (
    <FormDialog
      title={t("orchestration.suite.new")}
      description={t("orchestration.suite.newHint")}
      size="large"
      submitLabel={t("common.save")}
      submitDisabled={generation.isPending}
      busy={saving.isPending}
      error={isInvalid ? t("orchestration.suite.invalid") : saving.errorText}
      onSubmit={() => saving.mutate()}
      onClose={onClose}
    >
      <Field label={t("orchestration.suite.prompt")}>
        <Textarea
          autoFocus
          rows={2}
          maxLength={4000}
          placeholder={t("orchestration.suite.promptPlaceholder")}
          value={prompt}
          onValueChange={setPrompt}
        />
      </Field>
      <Button
        icon={WandSparkles}
        className="mt-2"
        busy={generation.isPending}
        onClick={() => generation.mutate()}
      >
        {t("orchestration.suite.generate")}
      </Button>
      <ul aria-label={t("orchestration.suite.cases")} className="mt-4 grid gap-2">
        {cases.map((draft, index) => (
          <li key={draft.id} className="rounded-lg border border-line">
            <div className="flex items-center gap-1 pr-1">
              <button
                type="button"
                aria-expanded={openId === draft.id}
                className="flex min-h-9 min-w-0 grow items-center gap-2 px-3 text-left font-medium"
                onClick={() => setOpenId(openId === draft.id ? undefined : draft.id)}
              >
                {decorativeIcon(openId === draft.id ? ChevronDown : ChevronRight, "size-4 text-muted")}
                <span className="truncate">{draft.name || t("orchestration.suite.unnamed")}</span>
              </button>
              <IconButton
                size="compact"
                icon={X}
                label={t("common.remove")}
                disabled={cases.length === 1}
                onClick={() => change(cases.toSpliced(index, 1))}
              />
            </div>
            {openId === draft.id && (
              <div className="border-t border-line p-3">
                <CaseFields
                  draft={draft}
                  entry={entry}
                  nodes={nodes}
                  isChecked={isInvalid}
                  onChange={(next) => change(cases.with(index, next))}
                />
              </div>
            )}
          </li>
        ))}
      </ul>
      <Button
        icon={Plus}
        className="mt-2"
        disabled={cases.length >= maxCases}
        onClick={() => {
          // The name is left empty, so the list shows the text for an unnamed case until one is
          // typed.
          const added = newCase(entry, nodes, "");
          change([...cases, added]);
          setOpenId(added.id);
        }}
      >
        {t("orchestration.suite.addCase")}
      </Button>
    </FormDialog>
  );
}
