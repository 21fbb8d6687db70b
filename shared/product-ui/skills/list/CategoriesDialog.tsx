/*
 * Shows a dialog in which the categories of the skill hub are added and deleted. Both kinds of
 * change run through a single mutation, so they share one pending state and one error line below
 * the list. The list itself comes from the caller, and a change becomes visible once new
 * categories are passed in.
 */
import {
  MAX_CATEGORY_NAME_LENGTH,
  MAX_CATEGORY_SORT_ORDER,
  type SkillHubCategory,
} from "@corvane/client-sdk/skills/records.ts";
import Trash from "lucide-react/icons/trash";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input } from "../../components/forms/Input.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { SkillActions } from "../actions.ts";
import { skillOperationError } from "../errors.ts";

interface CategoriesDialogProps {
  readonly categories: readonly SkillHubCategory[];
  readonly actions: SkillActions;
  readonly onClose: () => void;
}

/**
 * Places a new category after the existing ones, with a gap of 10: orders 10 and 40 give 50, and
 * an empty list gives 10, because the 0 keeps `Math.max` from returning minus infinity. The result
 * is capped at the maximum, so categories added at the cap share the same order.
 */
const nextSortOrder = (categories: readonly SkillHubCategory[]) =>
  Math.min(MAX_CATEGORY_SORT_ORDER, Math.max(0, ...categories.map(({ sortOrder }) => sortOrder)) + 10);

/** Only an empty category can be deleted, so that needs no confirmation. */
export function CategoriesDialog({ categories, actions, onClose }: CategoriesDialogProps) {
  const t = useTranslate();
  const [name, setName] = useState("");
  // Takes the work as a function, which lets creation and deletion use the same mutation. While
  // either runs, the name field is read-only and the add button busy. `inlineError` goes with
  // `errorText`, which the dialog renders itself.
  const change = useMutation((perform: () => Promise<unknown>) => perform(), {
    errors: skillOperationError,
    inlineError: true,
  });
  const create = () =>
    change.mutate(async () => {
      // The order is computed from the categories at the time of the click or the Enter key,
      // before the new one is among them.
      const created = await actions.createSkillHubCategory(name, nextSortOrder(categories));
      productToast.success(t("skills.skillHub.categoryCreatedNotice", { name: created.name }));
      // Runs only after the creation succeeded. If it fails, the typed name stays in the field for
      // another attempt.
      setName("");
    });
  // Guards both ways of submitting, the button and the Enter key, against a name that consists of
  // blanks only.
  const isNamed = name.trim() !== "";
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t("skills.skillHub.manageCategories")}</DialogTitle>
        </DialogHeader>
        <DialogBody>
          <div className="flex gap-2">
            <Input
              readOnly={change.isPending}
              aria-label={t("skills.skillHub.newCategory")}
              placeholder={t("skills.skillHub.newCategory")}
              maxLength={MAX_CATEGORY_NAME_LENGTH}
              value={name}
              onValueChange={setName}
              onEnter={() => isNamed && create()}
            />
            <Button busy={change.isPending} disabled={!isNamed} onClick={create}>
              {t("common.add")}
            </Button>
          </div>
          <ul className="mt-2 divide-y divide-line">
            {categories.map((category) => (
              <li key={category.id} className="flex h-9 items-center justify-between gap-2">
                <span className="truncate">{category.name}</span>
                <IconButton
                  size="compact"
                  icon={Trash}
                  label={t("skills.skillHub.deleteCategory", { name: category.name })}
                  onClick={() => change.mutate(() => actions.deleteSkillHubCategory(category))}
                />
              </li>
            ))}
          </ul>
          <FormError text={change.errorText} />
        </DialogBody>
        <DialogFooter>
          <Button onClick={onClose}>{t("common.close")}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
