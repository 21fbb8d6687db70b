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
  /** False where the platform can connect none. */
  readonly githubAvailable?: boolean;
  readonly larkConfigured: boolean;
  readonly version: number;
}
