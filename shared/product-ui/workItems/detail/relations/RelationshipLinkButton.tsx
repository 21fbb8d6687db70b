/*
 * Links an existing work item to the open one as its child, parent or blocker. The button owns the
 * popover, the running command and its error message, while the form inside owns the chosen
 * relation and the search text. A pick in the form travels up as command fields, and the result
 * comes back down as a closed popover or a message. Candidates come from a search, less those
 * already linked.
 */
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import Link from "lucide-react/icons/link";
import { useDeferredValue, useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { ChoiceList } from "../../../components/forms/Combobox.tsx";
import { FieldMessage } from "../../../components/forms/Field.tsx";
import { SegmentedControl } from "../../../components/forms/SegmentedControl.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../../components/overlays/Popover.tsx";
import { useMutation } from "../../../data/useMutation.ts";
import { useQuery } from "../../../data/useQuery.ts";
import { useShownText } from "../../../i18n/useShownText.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { WorkStatusIcon } from "../../fields/glyphs.tsx";
import { useWorkItemPorts, type FormFields } from "../ports.ts";
import { useDetailScope } from "../scope.ts";
import type { ItemCommand } from "../useItemCommand.ts";

/**
 * Each relation names its command and the field in which that command expects the picked id.
 * Picking "b1" as a blocker sends command "linkDependency" with blockerId "b1".
 */
const RELATIONS = {
  child: { label: "work.children.title", command: "addExistingChild", field: "childId" },
  parent: { label: "work.detail.parent", command: "setParent", field: "parentId" },
  blocker: { label: "work.dependencies.blockers", command: "linkDependency", field: "blockerId" },
} as const;

interface LinkFormProps {
  readonly resources: WorkItemResources;
  readonly busy: boolean;
  readonly error: string | undefined;
  readonly onLink: (fields: FormFields) => void;
}

function LinkForm({ resources: { children, parent, dependencies }, busy, error, onLink }: LinkFormProps) {
  const t = useTranslate();
  const { loadRelationCandidates } = useWorkItemPorts();
  const { workItemId } = useDetailScope();
  const [relation, setRelation] = useState<keyof typeof RELATIONS>("child");
  const [text, setText] = useState("");
  // Deferring lets typing stay ahead of the results, and trimming keeps a trailing space from
  // counting as a new search.
  const query = useDeferredValue(text.trim());
  // The relation is not in the key because it isn't sent with the search. Switching it keeps the
  // same candidates and only changes which of them are filtered out below.
  const found = useQuery({
    key: ["workItems", "relationCandidates", workItemId, query],
    load: () => loadRelationCandidates(query),
    keepPrevious: true,
  });
  // A child can't be offered as the parent, nor the parent as a child, so both relations exclude
  // the same items. For a blocker only the present blockers drop out, and a child may still be
  // picked. A missing parent adds undefined to the set, which matches no candidate.
  const linked = new Set(
    (relation === "blocker" ? dependencies.blockers : [...children, parent]).map((each) => each?.id),
  );
  const { command, field } = RELATIONS[relation];
  // A refused link takes precedence over a failed search. With neither, the value is false, which
  // React renders as nothing.
  const problem = error ?? (found.error !== undefined && t("workItems.errors.loadFailed"));
  return (
    <>
      {/* Below the list in the tab order, so that the search field has the focus on opening. */}
      <ChoiceList
        selected={[]}
        loading={found.isFetching || busy}
        choices={(found.data ?? [])
          .filter(({ id }) => !linked.has(id))
          .map(({ id, identifier, title, status }) => ({
            value: id,
            label: `${identifier} ${title}`,
            icon: <WorkStatusIcon status={status} />,
          }))}
        onSearch={setText}
        onPick={(id) => onLink({ command, [field]: id })}
      />
      <div className="order-first border-b border-line p-2">
        <SegmentedControl
          aria-label={t("work.relationships.as")}
          value={relation}
          choices={(["child", "parent", "blocker"] as const).map((value) => ({
            value,
            label: t(RELATIONS[value].label),
          }))}
          onValueChange={setRelation}
        />
      </div>
      <FieldMessage invalid className="border-t border-line px-3 py-2 empty:hidden">
        {problem}
      </FieldMessage>
    </>
  );
}

interface RelationshipLinkButtonProps extends Pick<LinkFormProps, "resources"> {
  /**
   * While true the trigger is disabled, so nobody picks from relations that are still loading.
   */
  readonly pending: boolean;
  readonly command: ItemCommand;
}

export function RelationshipLinkButton({ pending, resources, command }: RelationshipLinkButtonProps) {
  const t = useTranslate();
  const [open, setOpen] = useState(false);
  const [error, setError] = useShownText();
  // Asks for the error inline because the form shows it; otherwise useItemCommand would raise a
  // toast for it as well.
  const link = useMutation((fields: FormFields) => command(fields, { inlineError: true }), {
    // A refusal resolves too, so the kind decides. The popover then stays open with the message,
    // ready for another pick.
    onSuccess: ({ kind, message }) => (kind === "success" ? setOpen(false) : setError(message)),
  });
  function onOpenChange(next: boolean) {
    // The popover can't be dismissed while a link is being sent, so its outcome has a place to
    // appear. Success calls setOpen directly and so isn't held up by this check.
    if (link.isPending) return;
    // An old message must not greet the next opening.
    setError();
    setOpen(next);
  }
  return (
    <Popover modal open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger disabled={pending}>
        <Button tone="ghost" size="compact" icon={Link}>
          {t("work.relationships.link")}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        aria-label={t("work.relationships.link")}
        className="flex w-96 flex-col p-0"
      >
        <LinkForm resources={resources} busy={link.isPending} error={error} onLink={link.mutate} />
      </PopoverContent>
    </Popover>
  );
}
