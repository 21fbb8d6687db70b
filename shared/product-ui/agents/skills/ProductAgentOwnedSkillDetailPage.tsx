/*
 * Loads one skill of a worker and shows its files for viewing, previewing and editing. The page
 * component decides on access and runs the query, with a pending or error page until there is
 * data; then the inner view takes over. That view turns the loaded base64 files into page files,
 * and edits go back to the API with the loaded skill version. Unsaved drafts are kept under a key
 * per worker and skill, and guard the way back.
 */
import type { OwnedSkillDetail, OwnedSkillFile } from "@corvane/client-sdk/agents/ownedSkills.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import {
  base64ByteLength,
  hasSkillPathClash,
  isTextSkillFile,
  normalizeSkillResourcePath,
  shownSkillFileType,
  type SkillFileInput,
} from "@corvane/client-sdk/skills/files.ts";
import type { SkillPageFile } from "@corvane/client-sdk/skills/pageModels.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { useMemo } from "react";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Page, PageHeader } from "../../components/layout/Page.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useInvalidate } from "../../data/invalidation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useConfirmDiscard, useLeaveGuard } from "../../shell/tabs/useLeaveGuard.ts";
import { SkillFiles } from "../../skills/detail/SkillFiles.tsx";
import { useFileDrafts } from "../../skills/detail/useFileDrafts.ts";
import { SkillPicture } from "../../skills/SkillPicture.tsx";
import { documentPreview } from "../../workAttachments/documentPreview.ts";
import type { ReadyAttachmentPreview } from "../../workAttachments/types.ts";
import { AGENTS, may, useAgentsScreen, workerRoute } from "../context.ts";
import { OWNED_SKILL_ERRORS } from "../errors.ts";
import { PendingPage } from "../PendingPage.tsx";
import { useWrite } from "../writes.ts";
import { OwnedSkillControls } from "./OwnedSkillControls.tsx";

/**
 * Text files are decoded for display; other files get no page content, as their bytes would not be
 * readable text. The size counts decoded bytes and not base64 characters: QUJD is 4 characters but
 * 3 bytes.
 */
const toPageFile = (file: OwnedSkillFile): SkillPageFile => ({
  ...file,
  approved: true,
  size: base64ByteLength(file.content),
  content: isTextSkillFile(file.path, file.mediaType) ? decodeText(Uint8Array.fromBase64(file.content)) : "",
});

interface OwnedSkillProps {
  readonly worker: Agent;
  readonly skill: OwnedSkillDetail;
  readonly onBack: () => void;
}

function OwnedSkillView({ worker, skill, onBack }: OwnedSkillProps) {
  const t = useTranslate();
  const { api, kind, draftPrefix } = useAgentsScreen();
  const invalidate = useInvalidate();
  const drafts = useFileDrafts(`${draftPrefix}:${worker.id}:${skill.id}`);
  const confirmDiscard = useConfirmDiscard();
  const confirmLeave = useLeaveGuard(drafts.isDirty);
  // Decoding is redone only when the query delivers another files array, not on each render.
  const files = useMemo(() => skill.files.map(toPageFile), [skill.files]);
  const upsert = ({ path, content, mediaType }: SkillFileInput) =>
    api.upsertOwnedSkillFile(worker.id, skill.id, skill.version, path, content, mediaType, kind);
  // Only saving goes through useWrite. createFile calls upsert directly, so a failure there
  // rejects to its caller.
  const save = useWrite(upsert, { errors: OWNED_SKILL_ERRORS, successMessage: t("skills.detail.fileSaved") });

  async function createFile(file: SkillFileInput) {
    // Normalizing comes first, so that the clash check compares the very path that is written.
    const path = normalizeSkillResourcePath(file.path, "DESKTOP_SKILL_PATH_INVALID");
    // The write would empty a file that has this path.
    if (hasSkillPathClash([...files.map((each) => each.path), path]))
      throw new Error("AGENT_SKILL_DUPLICATE_PATH");
    // The data is invalidated even after a failed write. The rejection still passes through
    // finally, so the path is returned only on success.
    await upsert({ ...file, path }).finally(() => invalidate([AGENTS]));
    return path;
  }
  async function loadPreview({ path }: SkillPageFile): Promise<ReadyAttachmentPreview> {
    // An unknown type falls back to DOWNLOAD. This kind is the preview's and hides the one from
    // the outer scope.
    const { kind = "DOWNLOAD", mediaType = "" } = shownSkillFileType(path) ?? {};
    // The bytes come from the loaded skill and not from the page file, whose content is blank for
    // files that aren't text.
    const { content = "" } = skill.files.find((file) => file.path === path) ?? {};
    return documentPreview({ kind, mediaType, content: Uint8Array.fromBase64(content) });
  }

  return (
    <Page>
      <PageHeader
        onBack={() => void confirmLeave(onBack)}
        leading={<SkillPicture skill={skill} className="size-10" />}
        title={skill.name}
        description={skill.description}
        meta={<Badge className="max-w-48">{worker.name}</Badge>}
        actions={<OwnedSkillControls worker={worker} skill={skill} onDeleted={onBack} />}
      />
      <div className="flex min-h-0 grow flex-col border-t border-line pt-2">
        <SkillFiles
          files={files}
          editable={may(worker, "UPDATE")}
          isBusy={save.isPending}
          saveFile={save.run}
          createFile={createFile}
          loadPreview={loadPreview}
          drafts={drafts}
          confirmDiscard={confirmDiscard}
        />
      </div>
    </Page>
  );
}

export function ProductAgentOwnedSkillDetailPage({
  worker,
  skillId,
}: {
  readonly worker: Agent;
  readonly skillId: string;
}) {
  const t = useTranslate();
  const { api, kind, navigate, onChanges } = useAgentsScreen();
  // A digital employee's skill needs UPDATE even for viewing. For other kinds the query runs
  // without it, and the files are just not editable.
  const isDenied = kind === "DIGITAL_EMPLOYEE" && !may(worker, "UPDATE");
  const query = useQuery({
    key: [AGENTS, "skill", worker.id, skillId],
    load: () => api.loadOwnedSkill(worker.id, skillId, kind),
    enabled: !isDenied,
    invalidateOn: [onChanges(["skill"], worker.id)],
  });
  const onBack = () => navigate(`${workerRoute(worker)}?tab=skills`);
  // The second check matters when the permission is lost after loading: the query may still hold
  // data that must not be shown.
  if (query.data && !isDenied) return <OwnedSkillView worker={worker} skill={query.data} onBack={onBack} />;
  return (
    <PendingPage
      onBack={onBack}
      onRetry={isDenied ? undefined : query.refetch}
      error={
        isDenied
          ? t("agents.skills.errorAccessDenied")
          : query.error === undefined
            ? undefined
            : errorMessage(query.error, OWNED_SKILL_ERRORS, t)
      }
    />
  );
}
