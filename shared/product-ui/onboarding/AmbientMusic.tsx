/*
 * Keeps an on/off state, shows it as a pressed button and passes it to the audio hook together
 * with the source.
 */
import Music from "lucide-react/icons/music";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { useImmersiveAmbientAudio } from "./immersive.tsx";

/** A switch for quiet music. It is off until somebody wants it. */
export function AmbientMusic({ source, label }: { readonly source: string; readonly label: string }) {
  const [on, setOn] = useState(false);
  // Called in both states, because hooks may not be called conditionally; the flag carries the
  // choice.
  useImmersiveAmbientAudio(on, source);
  return (
    <Button
      tone="ghost"
      icon={Music}
      aria-pressed={on}
      className="text-muted aria-pressed:text-accent-ink"
      onClick={() => setOn(!on)}
    >
      {label}
    </Button>
  );
}
