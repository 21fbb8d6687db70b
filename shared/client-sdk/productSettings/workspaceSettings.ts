import * as z from "zod/mini";

export const workspaceFeaturesInput = z.lazy(() =>
  z.strictObject({
    githubEnabled: z.boolean(),
    pullRequestSidebar: z.boolean(),
    coauthoredByTrailer: z.boolean(),
    automaticPullRequestLink: z.boolean(),
  }),
);

export type WorkspaceFeaturesInput = Readonly<z.infer<typeof workspaceFeaturesInput>>;

export interface WorkspaceFeatures extends WorkspaceFeaturesInput {
  readonly githubConfigured: boolean;
  readonly larkConfigured: boolean;
  readonly version: number;
}

export const HOME_FOLDER_KINDS = ["desktop", "documents", "downloads", "other"] as const;

export const homeFolderConsent = z.lazy(() =>
  z.object({ state: z.enum(["pending", "configured"]), kinds: z.array(z.enum(HOME_FOLDER_KINDS)) }),
);

/** The kinds of local folders that a member lets the home page read. */
export type HomeFolderConsent = z.infer<typeof homeFolderConsent>;
