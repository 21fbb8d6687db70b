/*
 * Starts a collaboration in which a room's agents pursue one goal under a leader, with limits on
 * turns, time and tokens. The dialog is seeded from `goal`, keeps each choice in its own state and
 * converts them to numbers only when the request is built. The goal's text is held together with
 * the part of it the user typed, so that both can be sent. Submitting is disabled until there is
 * some text and a leader who is among the room's participants.
 */
import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import { userTextOf } from "@corvane/client-sdk/text/namedAddresses.ts";
import { placeUserText, withoutGaps } from "@corvane/client-sdk/text/ownText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { useState } from "react";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { writtenField } from "../../components/forms/whoWrote.ts";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { DirectoryAvatar } from "./avatars.tsx";
import { useRoomsScreen } from "./screen.ts";

/**
 * Enforced by the text area as a count of characters while typing.
 */
const MAX_GOAL_LENGTH = 20_000;
/**
 * These limits are strings because they serve as values of the select fields. `as const` lets the
 * states accept only the listed ones, so a new choice is added here and nowhere else.
 */
const TURNS = ["5", "10", "20", "50"] as const;
/**
 * The label is made from milliseconds and the request from seconds: "30" becomes 1,800,000 for the
 * label and 1,800 for `timeoutSeconds`.
 */
const MINUTES = ["10", "30", "60"] as const;
/**
 * Shown in compact form, but sent as the full number.
 */
const TOKENS = ["100000", "500000", "2000000"] as const;

/** What a dialog begins with. */
export interface CollaborationGoal {
  readonly prompt: string;
  /** What of it was typed, where that is known. */
  readonly userText?: string | undefined;
  /**
   * Preselects a leader. Without it, the first one eligible in the room is chosen.
   */
  readonly leaderId?: string | undefined;
}

interface CollaborationDialogProps {
  readonly roomId: string;
  readonly view: GroupChatWorkspaceView;
  readonly goal: CollaborationGoal;
  readonly onClose: () => void;
}

/** Several of the room's agents work on one goal, led by one of them and within limits. */
export function CollaborationDialog({ roomId, view, goal, onClose }: CollaborationDialogProps) {
  const [t, format] = [useTranslate(), useFormat()];
  const { api, directory } = useRoomsScreen();
  // Filters and maps in one pass: participants of other types yield an empty array and so drop
  // out. The entries have the shape that the avatar and the request need.
  const leaders = view.participants.flatMap(({ targetId: id, type, label, avatarObjectId }) =>
    type === "AGENT" || type === "DIGITAL_EMPLOYEE" ? [{ id, type, label, avatarObjectId }] : [],
  );
  // The initializer runs once, on mount, so a later change of `goal` doesn't replace what is being
  // edited. `goal` calls its text `prompt`, so it is passed again under the name `text`.
  const [written, setWritten] = useState(() =>
    placeUserText({ text: goal.prompt, userText: userTextOf({ ...goal, text: goal.prompt }) }),
  );
  // Derived instead of kept in a state of its own, so the text can't drift from the record of who
  // wrote it.
  const { text: prompt } = written;
  // Holds just the id, which may be undefined in a room without agents.
  const [leaderId, setLeaderId] = useState(goal.leaderId ?? leaders[0]?.id);
  const [turns, setTurns] = useState<(typeof TURNS)[number]>("10");
  const [minutes, setMinutes] = useState<(typeof MINUTES)[number]>("30");
  const [tokens, setTokens] = useState<(typeof TOKENS)[number]>("500000");
  // Write access is off until somebody ticks the box, and no skill is allowed until one is picked.
  const [allowWriteTools, setAllowWriteTools] = useState(false);
  const [allowedSkillIds, setAllowedSkillIds] = useState<readonly string[]>([]);
  // Looked up anew on each render. If the chosen id isn't among the leaders, as when that agent
  // has left the room, this is undefined and submitting is disabled.
  const leader = leaders.find(({ id }) => id === leaderId);
  // Builds the request from the latest choices. The outer blanks are trimmed from the prompt,
  // while `withoutGaps` gets the text as written. The fallbacks for the coordinator are there for
  // the types, since the form is disabled without a leader.
  const form = useWriteForm(
    () =>
      api.startCollaboration(roomId, {
        prompt: trimText(prompt),
        userText: withoutGaps(written),
        coordinatorId: leader?.id ?? "",
        coordinatorType: leader?.type ?? "AGENT",
        maxTurns: Number(turns),
        timeoutSeconds: Number(minutes) * 60,
        tokenBudget: Number(tokens),
        allowWriteTools,
        allowedSkillIds,
      }),
    {
      errors: { ...chatErrors, fallback: "groupChat.collaboration.startFailed" },
      successMessage: t("groupChat.collaboration.started"),
      onClose,
    },
  );
  // With no possible leader, the leader field explains why the dialog can't be submitted. The
  // skills come from the directory and are an empty list until it has loaded.
  return (
    <FormDialog
      {...form}
      title={t("groupChat.collaboration.title")}
      description={t("groupChat.collaboration.description")}
      submitLabel={t("groupChat.collaboration.start")}
      submitDisabled={prompt.trim() === "" || !leader}
    >
      <Field label={t("groupChat.collaboration.goal")}>
        <Textarea autoFocus rows={4} {...writtenField(written, setWritten)} maxLength={MAX_GOAL_LENGTH} />
      </Field>
      <Field
        label={t("groupChat.collaboration.leader")}
        error={leaders.length === 0 ? t("groupChat.collaboration.noLeader") : undefined}
      >
        <Combobox
          value={leaderId}
          onValueChange={setLeaderId}
          choices={leaders.map((entry) => ({
            value: entry.id,
            label: entry.label,
            icon: <DirectoryAvatar entry={entry} />,
          }))}
        />
      </Field>
      <div className="grid grid-cols-3 gap-3">
        <Field label={t("groupChat.collaboration.turns")}>
          <Select
            value={turns}
            onValueChange={setTurns}
            choices={TURNS.map((value) => ({ value, label: value }))}
          />
        </Field>
        <Field label={t("groupChat.collaboration.time")}>
          <Select
            value={minutes}
            onValueChange={setMinutes}
            choices={MINUTES.map((value) => ({ value, label: format.duration(Number(value) * 60_000) }))}
          />
        </Field>
        <Field label={t("groupChat.collaboration.tokens")}>
          <Select
            value={tokens}
            onValueChange={setTokens}
            choices={TOKENS.map((value) => ({ value, label: format.compactNumber(Number(value)) }))}
          />
        </Field>
      </div>
      <Field label={t("groupChat.collaboration.skills")}>
        <Combobox
          multiple
          value={allowedSkillIds}
          onValueChange={setAllowedSkillIds}
          placeholder={t("common.none")}
          choices={(directory.data?.skills ?? []).map(({ id, name }) => ({ value: id, label: name }))}
        />
      </Field>
      <Checkbox
        checked={allowWriteTools}
        onCheckedChange={setAllowWriteTools}
        description={t("groupChat.collaboration.writeHint")}
      >
        {t("groupChat.collaboration.write")}
      </Checkbox>
    </FormDialog>
  );
}
