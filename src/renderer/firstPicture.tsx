/*
 * Renders the waiting page to static HTML once, when the module is evaluated.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { WaitingPage } from "@corvane/product-ui/start/WaitingPage.tsx";

export const markup = renderToStaticMarkup(<WaitingPage isDrawnBeforeScripts />);
