/*
 * Lets the user write test cases for one version of an orchestration as JSON, or have them
 * generated from a prompt, and saves them as a new suite. Both ways end in the same text field, so
 * generated cases can be edited before saving. The text is tied to a version and a contract digest
 * held in state. Generation replaces text and stamp together, and saving sends both. A failed save
 * shows in the dialog, and text that does not parse is marked at its field without a request.
 */
import { ORCHESTRATION_CONTRACT_DIGEST } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import {
  testCases,
  validateOrchestrationSuiteOperation,
  type OrchestrationTestCase,
  type TestSuiteProposal,
} from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { Field } from "@corvane/product-ui/components/forms/Field.tsx";
import { Textarea } from "@corvane/product-ui/components/forms/Input.tsx";
import { FormDialog } from "@corvane/product-ui/components/overlays/FormDialog.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import WandSparkles from "lucide-react/icons/wand-sparkles";
import { useEffect, useRef, useState } from "react";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { failureSentence } from "../pages/mutationError.ts";
import { ORCHESTRATIONS } from "../pages/commands.ts";

interface SuiteEditorProps {
  readonly orchestrationId: string;
  readonly definitionVersion: number;
  /** Kept from debug runs. */
  readonly savedCases: readonly OrchestrationTestCase[];
  readonly onSaved: (suiteId: string) => void;
  readonly onClose: () => void;
}

/**
 * Used when there are no saved cases, so that the field opens with a case of the right shape
 * rather than blank. It takes the name as an argument because that is translated.
 */
const example = (name: string) => [
  {
    name,
    inputs: { input: "" },
    mockOutputs: {},
    assertions: [{ type: "RUN_STATUS", value: "COMPLETED" }],
    allowSideEffects: false,
  },
];

const format = (cases: unknown) => JSON.stringify(cases, undefined, 2);

/** Tests are written by hand, or generated and then looked over. */
export function SuiteEditor({
  orchestrationId,
  definitionVersion,
  savedCases,
  onSaved,
  onClose,
}: SuiteEditorProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { orchestrations: api } = useWorkspaceBridge();
  const [prompt, setPrompt] = useState("");
  // Worked out on the first render only. If savedCases changes while the editor is open, what the
  // user has typed stays.
  const [text, setText] = useState(() =>
    format(savedCases.length > 0 ? savedCases : example(t("orchestration.suite.example"))),
  );
  const [isInvalid, setInvalid] = useState(false);
  // The version and digest the current text was made for. It starts with the version at mount and
  // does not follow the prop afterwards; only an accepted proposal replaces it.
  const [base, setBase] = useState<Omit<TestSuiteProposal, "cases">>({
    baseVersion: definitionVersion,
    contractDigest: ORCHESTRATION_CONTRACT_DIGEST,
  });
  /** Saving the same cases again repeats the same request. */
  const request = useRef<{ readonly source: string; readonly id: string }>(undefined);
  // A mutation that is waiting for the network still sees the props of the render it began in.
  // This ref shows it the version of now, and whether the editor is still there.
  const latest = useRef({ isOpen: true, definitionVersion });
  useEffect(() => {
    // The cleanup also runs when only the version changes, so isOpen has to be set to true again
    // here. Otherwise every later proposal would be dropped as if the editor had been closed.
    latest.current = { isOpen: true, definitionVersion };
    return () => {
      latest.current = { ...latest.current, isOpen: false };
    };
  }, [definitionVersion]);

  // Shared by both mutations. STALE has its own sentence; other failures, such as INVALID from
  // saving, go through failureSentence with the general text.
  const errors = (failure: unknown) => {
    const code = failure instanceof Error ? failure.message : "";
    return code === "STALE"
      ? t("orchestration.suite.stale")
      : failureSentence(failure, t, t("orchestration.suite.failed"));
  };
  const generation = useMutation(
    async () => {
      // Kept before the request, to be compared with the version that is current when the answer
      // arrives.
      const expectedVersion = definitionVersion;
      const operation = { type: "GENERATE", expectedVersion, prompt } as const;
      const { proposal } = await api.testSuite(orchestrationId, operation, locale);
      // The editor was closed during the request, so the answer is dropped without an error.
      if (!latest.current.isOpen) return;
      // Begun at version 7 with the definition now at 8, the first comparison fails. An answer
      // without a proposal fails the second, since undefined is not 7. Either way the text stays
      // as it was.
      const isCurrent =
        latest.current.definitionVersion === expectedVersion &&
        proposal?.baseVersion === expectedVersion &&
        proposal.contractDigest === ORCHESTRATION_CONTRACT_DIGEST;
      if (!isCurrent) throw new Error("STALE");
      // The stamp is the proposal without its cases, which is the shape that base holds.
      const { cases, ...stamp } = proposal;
      // Checks the proposal as the CREATE it would become, before anything in the editor changes.
      // The result is not used, so only a throw stops it, and the random id here is never sent.
      validateOrchestrationSuiteOperation({
        type: "CREATE",
        id: crypto.randomUUID(),
        expectedVersion,
        contractDigest: stamp.contractDigest,
        cases,
      });
      // Stamp and text must change together: saving would otherwise send the new cases under the
      // old version or digest.
      setBase(stamp);
      setText(format(cases));
      setInvalid(false);
    },
    { errors },
  );
  const saving = useMutation(
    async () => {
      const { baseVersion, contractDigest } = base;
      // Names what would be saved. An edit to the text or a newly accepted stamp changes it.
      const source = [baseVersion, contractDigest, text].join("/");
      // A retry after a failed request finds the same source and keeps its id. Once the text has
      // changed by even one character, a new id is made.
      if (request.current?.source !== source) request.current = { source, id: crypto.randomUUID() };
      const operation = tryParse(testCases, parseJson(text));
      if (!operation) {
        // Nothing is sent. The undefined that is returned tells onSuccess that there is no suite,
        // so the editor stays open with the field marked.
        setInvalid(true);
        return undefined;
      }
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
  return (
    <FormDialog
      title={t("orchestration.suite.new")}
      description={t("orchestration.suite.newHint")}
      size="large"
      submitLabel={t("common.save")}
      submitDisabled={generation.isPending}
      busy={saving.isPending}
      error={saving.errorText}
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
      <Field
        className="mt-4"
        label={t("orchestration.suite.cases")}
        error={isInvalid ? t("orchestration.suite.invalid") : undefined}
      >
        <Textarea
          rows={14}
          spellCheck={false}
          className="font-mono text-sm"
          value={text}
          onValueChange={(next) => {
            // The mark belongs to the text of the last attempt, so typing removes it until the
            // next save.
            setText(next);
            setInvalid(false);
          }}
        />
      </Field>
    </FormDialog>
  );
}
