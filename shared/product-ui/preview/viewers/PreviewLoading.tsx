import { LoadingState } from "../../components/feedback/AsyncView.tsx";

/** Viewers fill their pane up to its edges; its placeholders don't. */
export const PreviewLoading = () => (
  <div className="p-4">
    <LoadingState />
  </div>
);
