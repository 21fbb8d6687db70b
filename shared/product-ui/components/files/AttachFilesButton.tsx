import Paperclip from "lucide-react/icons/paperclip";
import { useRef } from "react";
import { IconButton, type IconButtonProps } from "../buttons/IconButton.tsx";

interface AttachFilesButtonProps extends Omit<IconButtonProps, "icon" | "onClick"> {
  readonly onFiles: (files: File[]) => void;
}

export function AttachFilesButton({ onFiles, ...button }: AttachFilesButtonProps) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton icon={Paperclip} onClick={() => input.current?.click()} {...button} />
      <input
        ref={input}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          onFiles([...(currentTarget.files ?? [])]);
          // Or picking the same file again would not count as a change.
          currentTarget.value = "";
        }}
      />
    </>
  );
}
