/*
 * Lists, each once, the warnings that a template's nodes call for, judged by the component catalog
 * and by the text of their configurations.
 */
import type {
  OrchestrationComponentCatalog,
  OrchestrationTemplateGraph,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";

export type PreflightWarning = `orchestration.templates.preflight.${"componentUnavailable" | "credential"}`;

/** What to know before a template is used here. */
export function templatePreflightWarnings(
  { nodes }: Pick<OrchestrationTemplateGraph, "nodes">,
  catalog: OrchestrationComponentCatalog,
): PreflightWarning[] {
  // A component is restricted if it isn't available, or if it carries a production capability that
  // is unavailable. One that the catalog doesn't list raises no warning.
  const restricted = new Set(
    catalog.flatMap((component) =>
      component.availability !== "AVAILABLE" ||
      ("productionCapability" in component && component.productionCapability === "UNAVAILABLE")
        ? [component.key as string]
        : [],
    ),
  );
  const warnings = nodes.flatMap(({ componentKey, config }): PreflightWarning[] => {
    // Searching the serialized form finds a reference at any depth, inside nested rows as well.
    const text = JSON.stringify(config);
    const needsCredential = text.includes("{{workspace.") || text.includes("secret://");
    return [
      ...(restricted.has(componentKey)
        ? (["orchestration.templates.preflight.componentUnavailable"] as const)
        : []),
      ...(needsCredential ? (["orchestration.templates.preflight.credential"] as const) : []),
    ];
  });
  return [...new Set(warnings)];
}
