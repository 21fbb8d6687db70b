import { renderToStaticMarkup } from "react-dom/server";
import { LoadingState } from "@corvane/product-ui/start/LoadingState.tsx";

export const markup = renderToStaticMarkup(<LoadingState />);
