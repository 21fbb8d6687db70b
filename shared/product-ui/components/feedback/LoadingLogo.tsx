/*
 * Shows a shimmering logo while something loads. Both variants are in the page and CSS shows the
 * one for the theme, so a theme change needs no rendering.
 */
import { createContext, use } from "react";
import { pageFilePath } from "../assetPath.ts";

interface LogoSources {
  readonly lightSrc?: string;
  readonly darkSrc?: string;
}

/**
 * The empty default makes a provider optional. Each source falls back separately: prop, context,
 * then bundled file.
 */
export const LoadingLogoContext = createContext<LogoSources>({});

export function LoadingLogo({ lightSrc, darkSrc }: LogoSources) {
  const provided = use(LoadingLogoContext);
  return (
    <span aria-hidden="true" className="cvn-loading-logo inline-block size-10 shrink-0 animate-shimmer">
      <img
        alt=""
        className="brand-logo-light size-full dark:hidden"
        src={lightSrc ?? provided.lightSrc ?? pageFilePath("brand/corvane-logo-light.svg")}
      />
      <img
        alt=""
        className="brand-logo-dark hidden size-full dark:block"
        src={darkSrc ?? provided.darkSrc ?? pageFilePath("brand/corvane-logo-dark.svg")}
      />
    </span>
  );
}
