/*
 * Shows the form that creates a workspace from a name and an address. The address follows the name
 * until the user asks to change it or the server rejects it; from then on it has a field and a
 * state of its own. Submitting runs create through useMutation, and a failure is shown at the
 * field its code belongs to, or below the button.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import {
  chanceEnding,
  suggestWorkspaceSlug,
  toWorkspaceSlug,
} from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { Translate } from "@corvane/localization";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Field } from "../components/forms/Field.tsx";
import { FormError } from "../components/forms/FormError.tsx";
import { Input } from "../components/forms/Input.tsx";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { useMutation } from "../data/useMutation.ts";
import { BackButton } from "../start/BackButton.tsx";
import { StartLayout } from "../start/StartLayout.tsx";
import { StartPanel } from "../start/StartPanel.tsx";
import { SignedInAs } from "./SignedInAs.tsx";

interface WorkspaceNames {
  readonly name: string;
  readonly slug: string;
}

interface ProductWorkspaceCreatePageProps {
  /**
   * Changes only the heading.
   */
  readonly firstWorkspace: boolean;
  readonly displayName: string;
  /**
   * Without it there is no back button.
   */
  readonly onBack?: (() => void) | undefined;
  readonly onCreate: (names: WorkspaceNames) => Promise<void>;
  readonly resolveError: (failure: unknown) => string;
  readonly onLogout: () => void;
  readonly translate: Translate;
}

const TAKEN = "WORKSPACE_SLUG_TAKEN";

/** Where the user can mend it; all other failures stand below the button. */
const fields: Readonly<Record<string, "name" | "slug">> = {
  DESKTOP_WORKSPACE_NAME_INVALID: "name",
  DESKTOP_WORKSPACE_SLUG_INVALID: "slug",
  [TAKEN]: "slug",
};

/**
 * A failure with no code, or with one not listed, gives undefined, which sends its text below the
 * button.
 */
const fieldOf = (error: unknown) => fields[failureCode(error) ?? ""];

/** Asks for a name. The address is derived from it, and shown only to users who want to change it. */
export function ProductWorkspaceCreatePage({
  firstWorkspace,
  displayName,
  onBack,
  onCreate,
  resolveError,
  onLogout,
  translate: t,
}: ProductWorkspaceCreatePageProps) {
  const [name, setName] = useState("");
  // Passed as an initializer, so it runs once when the page mounts. Calling it during render would
  // change the suggested address with every keystroke.
  const [ending] = useState(chanceEnding);
  /** As the user typed it; undefined as long as it follows the name. */
  const [ownSlug, setOwnSlug] = useState<string>();
  // Either way the result is a normalized address, and this is the value that is submitted, never
  // the raw text of the field.
  const slug = ownSlug === undefined ? suggestWorkspaceSlug(name, ending) : toWorkspaceSlug(ownSlug);

  const create = async () => {
    const names = { name: name.trim(), slug };
    try {
      // A failure is rethrown if the user has an address of their own, since that must not be
      // altered unasked, or if its cause is anything but a taken address.
      await onCreate(names);
    } catch (failure) {
      // The user did not choose this particular address.
      if (ownSlug !== undefined || failureCode(failure) !== TAKEN) throw failure;
      // Tries once more with a fresh ending: "acme" is sent as "acme-" followed by that ending. A
      // second failure is not caught and reaches the mutation.
      await onCreate({ ...names, slug: `${slug}-${chanceEnding()}` });
    }
  };
  // On an address error, setting ownSlug makes the address field appear, filled with the current
  // address, and the error text then has a place to stand. Without this it would show nowhere, as
  // FormError leaves out errors that belong to a field.
  const { mutate, isPending, failure } = useMutation(create, {
    inlineError: true,
    // The address can only be corrected where it is shown.
    onError: (reason) => fieldOf(reason) === "slug" && setOwnSlug(slug),
  });
  // Both the text and the field come from the same failure, so the message cannot end up beside
  // the wrong input.
  const error = failure && { text: resolveError(failure.error), field: fieldOf(failure.error) };

  // While the address is being typed, the field keeps the raw text so that normalizing does not
  // disturb the typing; leaving the field replaces it with the normalized address. Submitting
  // stays disabled while the trimmed name or the address is empty, which also covers typed text
  // that normalizes to nothing.
  return (
    <StartLayout
      panel={
        <StartPanel>
          <form
            className="flex grow flex-col animate-appear"
            onSubmit={(event) => {
              // Keeps the browser from submitting the form itself, which would reload the page and
              // lose the input.
              event.preventDefault();
              mutate();
            }}
          >
            {onBack && <BackButton label={t("desktop.workspace.backList")} onBack={onBack} />}
            <h2 className="text-xl font-semibold">
              {t(firstWorkspace ? "workspaceSetup.firstTitle" : "workspaceSetup.title")}
            </h2>
            <p className="mt-1 mb-5 text-muted">{t("workspaceSetup.intro")}</p>
            <Field
              label={t("workspaceSetup.name")}
              error={error?.field === "name" ? error.text : undefined}
              description={
                ownSlug === undefined &&
                name.trim() !== "" && (
                  <>
                    {t("workspaceSetup.slugHint", { slug })}{" "}
                    <TextButton className="ml-1" onClick={() => setOwnSlug(slug)}>
                      {t("workspaceSetup.changeSlug")}
                    </TextButton>
                  </>
                )
              }
            >
              <Input
                autoFocus
                required
                maxLength={100}
                placeholder={t("workspaceSetup.namePlaceholder")}
                value={name}
                onChange={(event) => setName(event.target.value)}
              />
            </Field>
            {ownSlug !== undefined && (
              <Field
                label={t("desktop.workspace.slug")}
                error={error?.field === "slug" ? error.text : undefined}
                description={t("workspaceSetup.slugRule")}
              >
                <Input
                  autoFocus
                  required
                  maxLength={63}
                  spellCheck={false}
                  autoCapitalize="none"
                  value={ownSlug}
                  onChange={(event) => setOwnSlug(event.target.value)}
                  onBlur={() => setOwnSlug(slug)}
                />
              </Field>
            )}
            <Button
              type="submit"
              tone="primary"
              size="large"
              busy={isPending}
              disabled={name.trim() === "" || slug === ""}
              className="mt-1 w-full"
            >
              {t("workspaceSetup.submit")}
            </Button>
            <FormError className="mt-3" text={error?.field === undefined ? error?.text : undefined} />
          </form>
        </StartPanel>
      }
    >
      <SignedInAs name={displayName} onLogout={onLogout} translate={t} />
    </StartLayout>
  );
}
