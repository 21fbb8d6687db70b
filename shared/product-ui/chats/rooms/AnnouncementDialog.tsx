/*
 * Edits a room's announcement: its text, its files and how loudly the room hears of it. Files live
 * in two lists, those kept from the standing announcement and those newly added, which together
 * must stay within the file limit. On submit, `useSharedEdit` calls `save` with the fields to
 * write and the announcement they are written over. From there a silent change of the text alone
 * goes out as an update, and everything else as a new publication.
 */
import {
  MAX_ANNOUNCEMENT_FILES,
  MAX_ANNOUNCEMENT_LENGTH,
  type PublishMode,
  type RoomAnnouncement,
} from "@corvane/client-sdk/groupChats/records.ts";
import { UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import Paperclip from "lucide-react/icons/paperclip";
import { useState } from "react";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { takeFiles } from "../../attachments/takeFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { useRoomsScreen } from "./screen.ts";

interface AnnouncementDialogProps {
  readonly roomId: string;
  readonly announcement: RoomAnnouncement | undefined;
  readonly onSaved: () => void;
  readonly onClose: () => void;
}

/**
 * A missing list counts as empty, so an announcement that doesn't exist yet has no file ids.
 */
const idsOf = (files: readonly { readonly id: string }[] = []) => files.map(({ id }) => id);

/**
 * The comparable form of an announcement, used both by the shared edit and for what `save` reports
 * as seen. No announcement equals empty text without files.
 */
const fieldsOf = (announcement: RoomAnnouncement | undefined) => ({
  content: announcement?.content ?? "",
  fileIds: idsOf(announcement?.attachments),
});

export function AnnouncementDialog({ roomId, announcement, onSaved, onClose }: AnnouncementDialogProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useRoomsScreen();
  // The props only seed these states. An announcement that changes while the dialog is open
  // doesn't overwrite what was typed.
  const [content, setContent] = useState(announcement?.content ?? "");
  const [kept, setKept] = useState(announcement?.attachments ?? []);
  const [added, setAdded] = useState<readonly File[]>([]);
  const [publishMode, setPublishMode] = useState<PublishMode>("GROUP_AND_MENTION_ALL");
  const isSilent = publishMode === "SILENT";
  // Kept files can only be removed, never added, so comparing lengths is enough: with three
  // attached and one removed, 2 differs from 3.
  const hasOtherFiles = added.length > 0 || kept.length !== (announcement?.attachments.length ?? 0);

  const write = useSharedEdit(
    announcement,
    { content, fileIds: idsOf(kept) },
    {
      fieldsOf,
      // Fetches the room again for its current announcement, as the one in the props may be
      // outdated by the time of saving.
      load: async () =>
        (await api.load(locale, roomId, undefined, undefined, "GROUP", false, true)).announcement,
      labels: {
        content: t("groupChat.announcement.text"),
        fileIds: [t("groupChat.composer.attach"), (ids) => String(ids.length)],
      },
    },
  );

  // Uses the text and file ids it is handed, not the component's state, because the shared edit
  // decides what is finally written. The added files do come from state, as they have no ids yet.
  async function save(
    { content: text, fileIds }: ReturnType<typeof fieldsOf>,
    standing: RoomAnnouncement | undefined,
  ) {
    // Sent with either request, to tell the server which version the edit was based on.
    const seen = fieldsOf(standing);
    // This request carries no file ids or contents, so it fits only when the files are unchanged.
    // A silent change of files has to take the path below.
    if (isSilent && !hasOtherFiles) return api.updateAnnouncement(roomId, text, publishMode, seen);
    // All added files are read fully into memory before the request. A browser gives an empty
    // `type` for files it can't classify, hence the substitute.
    const attachments = await Promise.all(
      added.map(async (file) => ({
        fileName: file.name,
        mediaType: file.type || UNKNOWN_MEDIA_TYPE,
        bytes: new Uint8Array(await file.arrayBuffer()),
      })),
    );
    const input = { content: text, publishMode, existingFileIds: fileIds, attachments };
    return api.publishAnnouncement(roomId, input, seen);
  }
  // The success message follows the chosen mode: a silent save says "updated" even when it went
  // through `publishAnnouncement`.
  const form = useWriteForm(() => write(save), {
    errors: { ...chatErrors, fallback: "groupChat.announcement.publishFailed" },
    successMessage: t(`groupChat.announcement.${isSilent ? "updated" : "published"}`),
    onClose,
    onSuccess() {
      onSaved();
      onClose();
    },
  });
  // Kept and added files share one limit, so removing either kind makes room for another.
  const taken = kept.length + added.length;
  return (
    <FormDialog
      {...form}
      title={t("groupChat.announcement.title")}
      submitLabel={t("groupChat.announcement.publish")}
      submitDisabled={content.trim() === ""}
    >
      <Field label={t("groupChat.announcement.text")}>
        <Textarea
          autoFocus
          rows={6}
          value={content}
          maxLength={MAX_ANNOUNCEMENT_LENGTH}
          onValueChange={setContent}
        />
      </Field>
      <div className="mb-4 flex flex-wrap items-center gap-2">
        {kept.map(({ id, fileName }) => (
          <RemovableChip
            key={id}
            removeLabel={t("work.attachments.remove", { name: fileName })}
            onRemove={() => setKept(kept.filter((file) => file.id !== id))}
          >
            <span className="truncate">{fileName}</span>
          </RemovableChip>
        ))}
        {added.map((file, index) => (
          <RemovableChip
            key={`${index}:${file.name}`}
            removeLabel={t("work.attachments.remove", { name: file.name })}
            onRemove={() => setAdded(added.toSpliced(index, 1))}
          >
            <span className="truncate">{file.name}</span>
          </RemovableChip>
        ))}
        <Button
          size="compact"
          icon={Paperclip}
          disabled={taken >= MAX_ANNOUNCEMENT_FILES}
          onClick={() =>
            void pickFiles().then((files) => {
              // Picking nothing is treated as an empty list. `taken` lets the limit count the
              // files the announcement already has.
              const fitting = takeFiles(files ?? [], { count: MAX_ANNOUNCEMENT_FILES, taken }, t);
              // Picking takes a while, so the new files are appended to the list as it is by then,
              // not as it was at the click.
              setAdded((earlier) => [...earlier, ...fitting]);
            })
          }
        >
          {t("groupChat.composer.attach")}
        </Button>
      </div>
      <Field label={t("groupChat.announcement.notice")}>
        <Select
          value={publishMode}
          onValueChange={setPublishMode}
          choices={(["GROUP_AND_MENTION_ALL", "GROUP", "SILENT"] as const).map((value) => ({
            value,
            label: t(`groupChat.announcement.notice.${value}`),
          }))}
        />
      </Field>
    </FormDialog>
  );
}
