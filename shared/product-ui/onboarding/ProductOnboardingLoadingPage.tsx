import { WaitingPage } from "../start/WaitingPage.tsx";

/** The picture that the window has had since its start: most people never learn that there was a question. */
export const ProductOnboardingLoadingPage = ({ message }: { readonly message: string }) => (
  <WaitingPage message={message} />
);
