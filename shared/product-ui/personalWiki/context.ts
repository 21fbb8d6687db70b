import { createContext, use } from "react";
import type { LoadPreview } from "../workAttachments/types.ts";
import type { PersonalWikiEntry, PersonalWikiIndexResult, PersonalWikiQuery } from "./types.ts";

/** The open wiki, for everything below the page. */
export interface OpenWiki {
  readonly repositoryId: string;
  /** Rises when the folder has changed. */
  readonly revision: number;
  readonly query: (query: PersonalWikiQuery) => Promise<PersonalWikiIndexResult>;
  readonly loadPreview: (entry: PersonalWikiEntry) => LoadPreview;
}

export const OpenWikiContext = createContext<OpenWiki | undefined>(undefined);

/** Undefined for a document outside any wiki. */
export const useOpenWiki = (): OpenWiki | undefined => use(OpenWikiContext);
