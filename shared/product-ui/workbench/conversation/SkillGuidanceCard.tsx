import X from "lucide-react/icons/x";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { useStore } from "../../data/store.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useScreen } from "../state/screen.ts";

/** Advises against too many personal skills. Once dismissed, it returns only when there are more. */
export function SkillGuidanceCard() {
  const t = useTranslate();
  const { screen, props } = useScreen();
  const { skillGuidance } = props.actions;
  const { preferences } = screen.memory;
  const dismissedAt = useStore(preferences, (state) => state.dismissedSkillCount ?? 0);
  const { data } = useQuery({
    key: ["skills", "workbenchGuidance"],
    load: async () => skillGuidance?.load(),
  });
  if (!data?.exceedsLimit || data.enabledPersonalCount <= dismissedAt) return undefined;
  const { enabledPersonalCount: count, recommendedLimit: limit } = data;
  return (
    <Alert
      tone="info"
      className="absolute top-4 right-4 mx-auto max-w-90 text-sm @max-[960px]:static low:static"
      action={
        <IconButton
          size="compact"
          icon={X}
          label={t("common.close")}
          onClick={() => preferences.set({ dismissedSkillCount: count })}
        />
      }
    >
      <p>{t("desktop.workbench.skillGuidance.text", { count, limit })}</p>
      <TextButton onClick={skillGuidance?.openPersonal}>
        {t("desktop.workbench.skillGuidance.manage")}
      </TextButton>
    </Alert>
  );
}
