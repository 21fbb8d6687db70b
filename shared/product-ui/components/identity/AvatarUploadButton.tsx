import Upload from "lucide-react/icons/upload";
import { useRef } from "react";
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
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button icon={Upload} disabled={disabled} onClick={() => input.current?.click()}>
        {label}
      </Button>
      <input
        ref={input}
        hidden
        type="file"
        data-contents-only
        accept={AVATAR_MEDIA_TYPES.join(",")}
        onChange={({ currentTarget }) => {
          if (currentTarget.files?.[0]?.size === 0) onEmpty?.();
          avatarFromFile(currentTarget.files?.[0]).then((avatar) => avatar && onPick(avatar), onError);
          // Otherwise choosing the same file again would raise no event.
          currentTarget.value = "";
        }}
      />
    </>
  );
}
