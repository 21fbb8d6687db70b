/*
 * Renders one button that takes its icon, its label and its action from whether the resource is
 * among the user's pins.
 */
import type { ResourceType } from "@corvane/client-sdk/navigation/resources.ts";
import Pin from "lucide-react/icons/pin";
import PinOff from "lucide-react/icons/pin-off";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useResourcePins } from "./useResourcePins.ts";

/** Pins a work item or project to the sidebar, or unpins it. */
export function PinButton({ type, id }: { readonly type: ResourceType; readonly id: string }) {
  const t = useTranslate();
  const { isAvailable, pins, change } = useResourcePins();
  if (!isAvailable) return undefined;
  // Type and id must both match. Until the pins have loaded, the resource counts as not pinned.
  const pinned = pins.data?.some((pin) => pin.targetType === type && pin.targetId === id) ?? false;
  return (
    <IconButton
      icon={pinned ? PinOff : Pin}
      label={t(pinned ? "pins.unpin" : "pins.pin")}
      busy={change.isPending}
      onClick={() => change.mutate(({ pin, unpin }) => (pinned ? unpin : pin)(type, id))}
    />
  );
}
