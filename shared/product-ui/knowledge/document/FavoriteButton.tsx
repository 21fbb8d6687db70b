import Star from "lucide-react/icons/star";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { useFavorite } from "./actions.ts";

export function FavoriteButton({ favorite, isPending, toggle }: ReturnType<typeof useFavorite>) {
  const t = useTranslate();
  return (
    <IconButton
      icon={Star}
      label={t(favorite ? "knowledgeCenter.homeUnfavorite" : "knowledgeCenter.homeFavorite")}
      aria-pressed={favorite}
      busy={isPending}
      className={cn(favorite && "text-warning-ink [&_svg]:fill-current")}
      onClick={toggle}
    />
  );
}
