/*
 * Shows the picture of a model provider or of a single connection, and lets the user choose or
 * remove a connection's own image. A chosen file is scaled down in the browser and passed on as a
 * PNG data URL, which the logo component can then show directly as its source.
 */
import { PROVIDERS } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { useState } from "react";
import { pickFiles } from "../attachments/pickFiles.ts";
import { assetPath } from "../components/assetPath.ts";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

const FALLBACK_FILE = "custom-provider.png";
/** As a PNG this stays well within what a connection may store. */
const LOGO_PIXELS = 96;

/**
 * File names follow from the ids, so OPENAI is looked up as openai.svg; CUSTOM has a PNG instead.
 */
const logos = PROVIDERS.map((id) => ({
  id,
  file: id === "CUSTOM" ? FALLBACK_FILE : `${id.toLowerCase()}.svg`,
}));

interface ModelProviderLogoProps {
  readonly provider: string;
  /** A connection's own image. */
  readonly src?: string | undefined;
  readonly inline?: boolean;
}

export function ModelProviderLogo({ provider, src, inline = false }: ModelProviderLogoProps) {
  // Keeps the address that failed rather than a flag, so a different image is tried afresh without
  // any reset.
  const [failed, setFailed] = useState<string>();
  const fileUrl = (file = FALLBACK_FILE) => assetPath(`provider-logos/light/${file}`);
  // An empty src counts as none. A provider that isn't in the list gets the first entry's file.
  const wanted = src || fileUrl((logos.find(({ id }) => id === provider) ?? logos[0])?.file);
  return (
    <img
      alt=""
      src={failed === wanted ? fileUrl() : wanted}
      onError={() => setFailed(wanted)}
      className={cn(
        "shrink-0 object-contain",
        inline ? "size-4 rounded-sm" : "size-8 rounded-md border border-line",
      )}
    />
  );
}

async function toThumbnail(file: File): Promise<string> {
  const image = await createImageBitmap(file);
  // The cap of 1 keeps small images from being enlarged. A 192 × 96 image gets 0.5 and becomes 96
  // × 48; rounding up keeps the short side of a very thin image at one pixel or more.
  const scale = Math.min(1, LOGO_PIXELS / Math.max(image.width, image.height));
  const canvas = Object.assign(document.createElement("canvas"), {
    width: Math.ceil(image.width * scale),
    height: Math.ceil(image.height * scale),
  });
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
  // Frees the bitmap's memory, which is possible only once it has been drawn.
  image.close();
  return canvas.toDataURL("image/png");
}

/**
 * An empty string means no logo, so the one button removes a logo when there is one and opens the
 * file dialog otherwise.
 */
export function ConnectionLogoPicker({
  logo,
  onChange,
}: {
  readonly logo: string;
  readonly onChange: (logo: string) => void;
}) {
  const t = useTranslate();
  async function choose() {
    const [file] = (await pickFiles({ multiple: false, accept: "image/png,image/jpeg,image/webp" })) ?? [];
    // The error handler is the second argument of then, so the toast speaks for an image that
    // couldn't be converted and not for an error thrown by onChange.
    if (file) toThumbnail(file).then(onChange, () => productToast.error(t("models.custom.logoInvalid")));
  }
  return (
    <div className="flex shrink-0 items-center gap-2">
      <ModelProviderLogo provider="CUSTOM" src={logo} />
      <Button onClick={() => (logo ? onChange("") : void choose())}>
        {t(logo ? "models.custom.removeLogo" : "models.custom.chooseLogo")}
      </Button>
    </div>
  );
}
