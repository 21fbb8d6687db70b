import Paperclip from "lucide-react/icons/paperclip";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { IconButton, type IconButtonProps } from "../buttons/IconButton.tsx";

interface AttachFilesButtonProps extends Omit<IconButtonProps, "icon" | "onClick"> {
  readonly onFiles: (files: File[]) => void;
}

export const AttachFilesButton = ({ onFiles, ...button }: AttachFilesButtonProps) => (
  <IconButton
    icon={Paperclip}
    // What is too long for a field can go as a file.
    sends={false}
    onClick={() => void pickFiles().then((files) => files && onFiles(files))}
    {...button}
  />
);
