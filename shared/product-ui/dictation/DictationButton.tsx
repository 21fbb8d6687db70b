import Check from "lucide-react/icons/check";
import Mic from "lucide-react/icons/mic";
import X from "lucide-react/icons/x";
import { useEffect, useEffectEvent, useImperativeHandle, useRef, useState, type Ref } from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "../components/overlays/Popover.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { registerCloseGuard } from "../shell/tabs/documentTab.ts";
import { useConfirmDiscard } from "../shell/tabs/useLeaveGuard.ts";
import type { DictationController, DictationRecording } from "./controller.ts";
import { dictationErrorMessageKey } from "./errors.ts";

const METER_BARS = 24;
const SILENCE = Array.from({ length: METER_BARS }, () => 0);

export interface DictationHandle {
  /** Before a message is sent: what is still being said belongs to it. Resolves to whether nothing is missing. */
  finish(): Promise<boolean>;
}

interface Attempt {
  recording?: DictationRecording;
  text: string;
  finishing?: Promise<boolean>;
}

interface DictationButtonProps {
  readonly ref?: Ref<DictationHandle>;
  readonly controller: DictationController;
  /** May come once the button has gone, for what was said before. */
  readonly onText: (text: string) => void;
  /** Undefined for those who may not. */
  readonly onConfigureSpeech: (() => void) | undefined;
}

/** Records until it is pressed again, or until its page is left. */
export function DictationButton({ ref, controller, onText, onConfigureSpeech }: DictationButtonProps) {
  const t = useTranslate();
  const [phase, setPhase] = useState<"idle" | "starting" | "listening" | "transcribing">("idle");
  const [partial, setPartial] = useState("");
  const [levels, setLevels] = useState(SILENCE);
  const attempt = useRef<Attempt>(undefined);
  const anchor = useRef<HTMLDivElement>(null);

  function cancel() {
    attempt.current?.recording?.cancel();
    attempt.current = undefined;
    setPhase("idle");
  }

  /** What was recognised before the failure is kept. */
  function fail(error: unknown) {
    if (attempt.current?.text) onText(attempt.current.text);
    cancel();
    const key = dictationErrorMessageKey(error);
    const action = onConfigureSpeech && {
      label: t("desktop.workbench.model.configure"),
      onClick: onConfigureSpeech,
    };
    productToast.error(t(key), { action: /\.(?:unavailable|modelModeMismatch)$/.test(key) && action });
  }

  async function start() {
    const own: Attempt = (attempt.current = { text: "" });
    setPhase("starting");
    setPartial("");
    setLevels(SILENCE);
    try {
      own.recording = await controller.start({
        onText: (text) => setPartial((own.text = text)),
        onLevel: (level) => setLevels((previous) => [...previous.slice(1), level]),
        onSlept: () => void finish(),
        onError: fail,
      });
      if (attempt.current === own) setPhase("listening");
      else own.recording.cancel();
    } catch (error) {
      if (attempt.current === own) fail(error);
    }
  }

  async function transcribe(own: Attempt, recording: DictationRecording, mayBeEmpty: boolean) {
    setPhase("transcribing");
    try {
      const text = (await recording.stop()).trim();
      if (attempt.current !== own) return false;
      cancel();
      if (text) onText(text);
      else if (!mayBeEmpty) productToast.info(t("desktop.workbench.dictation.noSpeech"));
      return true;
    } catch (error) {
      if (attempt.current === own) fail(error);
      return false;
    }
  }

  async function finish(mayBeEmpty = true): Promise<boolean> {
    const own = attempt.current;
    if (own?.recording) return (own.finishing ??= transcribe(own, own.recording, mayBeEmpty));
    cancel();
    return true;
  }
  useImperativeHandle(ref, () => ({ finish }));

  /** Whoever no longer waits for the rest still wants what is there. */
  function close() {
    if (phase === "transcribing" && attempt.current?.text) onText(attempt.current.text);
    cancel();
  }

  const isRecording = phase === "listening" || phase === "transcribing";
  const leave = useEffectEvent(finish);
  useEffect(() => () => void leave(), []);
  const confirmDiscard = useConfirmDiscard();
  const askToDiscard = useEffectEvent(confirmDiscard);
  // It ends well without its tab, but not without the window's page.
  useEffect(
    () =>
      isRecording
        ? registerCloseGuard(undefined, () => askToDiscard(), { save: async () => leave() })
        : undefined,
    [isRecording],
  );
  // A page that is left may only be hidden, and its microphone would go on listening.
  useEffect(() => {
    if (phase !== "listening" || !anchor.current) return;
    const observer = new ResizeObserver(([entry]) => entry?.contentRect.width === 0 && void leave());
    observer.observe(anchor.current);
    return () => observer.disconnect();
  }, [phase]);

  return (
    <Popover open={isRecording}>
      <PopoverAnchor ref={anchor} className="flex">
        <IconButton
          data-slot="dictation-button"
          icon={isRecording ? Check : Mic}
          tone={isRecording ? "primary" : "ghost"}
          label={t(`desktop.workbench.dictation.${isRecording ? "finish" : "start"}`)}
          busy={phase === "starting" || phase === "transcribing"}
          onClick={() => void (isRecording ? finish(false) : start())}
        />
      </PopoverAnchor>
      <PopoverContent
        side="top"
        align="end"
        sideOffset={8}
        aria-label={t("desktop.workbench.dictation.start")}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onEscapeKeyDown={close}
      >
        <div className="flex items-center gap-3">
          <div aria-hidden="true" className="flex h-6 grow items-center justify-between">
            {levels.map((level, index) => (
              <span
                key={index}
                className="min-h-1 w-1 rounded-full bg-accent-ink"
                style={{ height: `${level * 100}%` }}
              />
            ))}
          </div>
          <IconButton icon={X} size="compact" label={t("common.cancel")} onClick={close} />
        </div>
        <p role="status" className={partial ? "mt-1.5" : "mt-1.5 text-muted"}>
          {partial.slice(-200) ||
            t(`desktop.workbench.dictation.${phase === "transcribing" ? phase : "listening"}`)}
        </p>
      </PopoverContent>
    </Popover>
  );
}
