/*
 * Opens a file picker for a single avatar image and hands the read result to the caller. A pick
 * ends in at most one of onPick and onError.
 */
import Upload from "lucide-react/icons/upload";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { Button } from "../buttons/Button.tsx";
import { AVATAR_MEDIA_TYPES, avatarFromFile, type PickedAvatar } from "./avatarFromFile.ts";

interface AvatarUploadButtonProps {
  readonly label: string;
  readonly disabled?: boolean;
  readonly onPick: (avatar: PickedAvatar) => void;
  /** A file without content was chosen. */
  readonly onEmpty?: () => void;
  readonly onError: (error: unknown) => void;
}

export function AvatarUploadButton({ label, disabled, onPick, onEmpty, onError }: AvatarUploadButtonProps) {
  async function pick(): Promise<void> {
    // A dismissed picker leaves `file` undefined, for which `avatarFromFile` gives undefined, so
    // no callback runs.
    const [file] = (await pickFiles({ multiple: false, accept: AVATAR_MEDIA_TYPES.join(",") })) ?? [];
    if (file?.size === 0) onEmpty?.();
    // An empty file also gives undefined here, so onEmpty is not followed by onPick.
    await avatarFromFile(file).then((avatar) => avatar && onPick(avatar), onError);
  }
  return (
    <Button icon={Upload} disabled={disabled} onClick={() => void pick()}>
      {label}
    </Button>
  );
}
