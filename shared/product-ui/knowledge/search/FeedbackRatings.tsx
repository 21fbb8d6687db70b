/*
 * Asks how well a search result fitted and sends the answer, then lets the reader add words and
 * pictures. A pressed rating is sent at once and becomes the selected one when the server has
 * accepted it; the question then gives way to a button that opens the comment dialog. The dialog
 * sends the selected rating again together with the comment, through the plain API call when there
 * are no pictures and through the form resource when there are.
 */
import {
  FEEDBACK_FORM_RESOURCE,
  MAX_FEEDBACK_PICTURE_BYTES,
  MAX_FEEDBACK_PICTURES,
  type FeedbackPicture,
} from "@corvane/client-sdk/knowledge/feedbackForm.ts";
import { FEEDBACK_RATINGS, type KnowledgeRating } from "@corvane/client-sdk/knowledge/records.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import ImagePlus from "lucide-react/icons/image-plus";
import Meh from "lucide-react/icons/meh";
import ThumbsDown from "lucide-react/icons/thumbs-down";
import ThumbsUp from "lucide-react/icons/thumbs-up";
import { useState } from "react";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { takeFiles } from "../../attachments/takeFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledge } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";

/**
 * Looked up for each entry of FEEDBACK_RATINGS, so a rating added there needs its icon here too.
 */
const icons = { helpful: ThumbsUp, partly: Meh, unhelpful: ThumbsDown } as const;

/**
 * Spread into the rating requests as it is, which makes these field names part of what the server
 * receives.
 */
interface RatedResult {
  readonly searchSession: string;
  readonly documentId: string;
}

/**
 * Mounted only while it is open, so closing it drops an unsent comment and its pictures.
 */
function CommentDialog({
  result,
  rating,
  onClose,
}: {
  readonly result: RatedResult;
  readonly rating: KnowledgeRating;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { client } = useKnowledge();
  const [comment, setComment] = useState("");
  // Holds the files themselves; their bytes are read when the form is sent, not when they are
  // picked.
  const [pictures, setPictures] = useState<readonly File[]>([]);
  const form = useWriteForm(
    async () => {
      // The comment may be empty here, because a picture alone is enough to enable sending.
      const about = { ...result, rating, comment: trimText(comment) };
      if (pictures.length === 0) return client.api.rateKnowledgeSearch(about);
      // The files are read side by side but keep their order. If one cannot be read, the whole
      // submission fails before anything is requested, so no feedback arrives with a picture
      // missing.
      const files = await Promise.all(
        pictures.map(async (file): Promise<FeedbackPicture> => ({
          name: file.name,
          mediaType: file.type,
          bytes: new Uint8Array(await file.arrayBuffer()),
        })),
      );
      return client.request(FEEDBACK_FORM_RESOURCE, { ...about, files });
    },
    { errors: knowledgeErrors, successMessage: t("knowledgeCenter.feedbackThanks"), onClose },
  );
  async function addPictures(): Promise<void> {
    // A pick that yields nothing becomes an empty list and leaves the pictures unchanged.
    const chosen = (await pickFiles({ accept: "image/png,image/jpeg,image/webp" })) ?? [];
    // Pictures attached earlier are handed over as taken, so a second pick is measured together
    // with the first.
    const limits = {
      count: MAX_FEEDBACK_PICTURES,
      taken: pictures.length,
      bytes: MAX_FEEDBACK_PICTURE_BYTES,
    };
    const fitting = takeFiles(chosen, limits, t);
    // Appends to the list as it stands after the wait for the file picker, not to the one from the
    // moment of the click.
    setPictures((earlier) => [...earlier, ...fitting]);
  }
  // Sending stays disabled while the comment is blank and no picture is attached; spaces alone do
  // not count. The button for more pictures disappears once the maximum is reached, and its text
  // divides the byte limit by 1024 twice, so 5242880 bytes would read as 5.
  return (
    <FormDialog
      {...form}
      title={t("knowledgeCenter.feedbackComment")}
      description={t("knowledgeCenter.feedbackCommentHint")}
      submitLabel={t("knowledgeCenter.feedbackSend")}
      submitDisabled={comment.trim() === "" && pictures.length === 0}
    >
      <Field label={t("knowledgeCenter.feedbackMissing")}>
        <Textarea autoFocus autoGrow maxLength={2000} value={comment} onValueChange={setComment} />
      </Field>
      <div className="flex flex-wrap items-center gap-1.5">
        {pictures.map((file, index) => (
          <RemovableChip
            key={index}
            removeLabel={t("common.removeNamed", { name: file.name })}
            onRemove={() => setPictures(pictures.filter((each) => each !== file))}
          >
            <span className="truncate">{file.name}</span>
          </RemovableChip>
        ))}
        {pictures.length < MAX_FEEDBACK_PICTURES && (
          <Button size="compact" icon={ImagePlus} onClick={() => void addPictures()}>
            {t("knowledgeCenter.feedbackPictures", { size: MAX_FEEDBACK_PICTURE_BYTES / 1024 ** 2 })}
          </Button>
        )}
      </div>
    </FormDialog>
  );
}

/** Whether a result was what somebody looked for. Give it another key for another result. */
export function FeedbackRatings({ result }: { readonly result: RatedResult }) {
  const t = useTranslate();
  const { client } = useKnowledge();
  // Undefined until a first rating has been accepted, which is also what decides between the
  // question and the comment button.
  const [selected, setSelected] = useState<KnowledgeRating>();
  const [isCommenting, setCommenting] = useState(false);
  // The selection follows the rating that was sent, and only on success: after a failed first
  // attempt the question stays, and after a failed change the former rating stays pressed. While a
  // request runs, all ratings are disabled, so two answers cannot overtake each other.
  const rate = useMutation(
    (rating: KnowledgeRating) => client.api.rateKnowledgeSearch({ ...result, rating }),
    { errors: knowledgeErrors, onSuccess: (_result, rating) => setSelected(rating) },
  );
  return (
    <div
      role="group"
      aria-label={t("knowledgeCenter.feedbackRatingQuestion")}
      className="flex shrink-0 items-center"
    >
      {selected === undefined ? (
        <span className="mr-1.5">{t("knowledgeCenter.feedbackRatingQuestion")}</span>
      ) : (
        <Button tone="ghost" size="compact" onClick={() => setCommenting(true)}>
          {t("knowledgeCenter.feedbackComment")}
        </Button>
      )}
      {FEEDBACK_RATINGS.map((rating) => (
        <IconButton
          key={rating}
          size="compact"
          icon={icons[rating]}
          label={t(`knowledgeCenter.rating.${rating}`)}
          data-rating={rating}
          aria-pressed={rating === selected}
          disabled={rate.isPending}
          className={cn(rating === selected && "text-accent-ink")}
          onClick={() => rate.mutate(rating)}
        />
      ))}
      {isCommenting && selected !== undefined && (
        <CommentDialog result={result} rating={selected} onClose={() => setCommenting(false)} />
      )}
    </div>
  );
}
