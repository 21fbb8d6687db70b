/*
 * Checks that four look-ups by a name from outside treat the names of inherited object members
 * like any other unknown name. Each entry wraps one look-up as a function of the name alone, so a
 * single test body serves them all.
 */
import { modelCapabilityProfile } from "@corvane/client-sdk/modelProviders/capabilities.ts";
import { toolDisplayKind } from "@corvane/client-sdk/toolCalls/names.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { nodeSummary } from "@corvane/product-ui/orchestrations/editor/canvas/nodeSummary.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { personalWikiMediaType } from "../shared/personalWiki/mediaTypes.ts";

const lookUps: Readonly<Record<string, (name: string) => unknown>> = {
  "component of a flow": (name) =>
    nodeSummary({ componentKey: name, config: {} }, [], createTranslator("en-US")),
  "ending of a file": (name) => personalWikiMediaType(`x.${name}`),
  "member of a response": (name) => valueAt({ a: {} }, "a", name),
  // A computed key makes even "__proto__" an own property here, instead of setting the prototype.
  model: (name) => modelCapabilityProfile({ [name]: {} }, name, name),
  tool: (name) => toolDisplayKind({ id: "1", name, title: name, kind: "other", input: {} }),
};

test.each(Object.entries(lookUps))(
  "an unknown %s is unknown, also if every object has a member of that name",
  (_what, lookUp) => {
    // Plain objects inherit all three, so a bare index would find something. The result for
    // "unheard" is the measure.
    for (const name of ["constructor", "__proto__", "toString"])
      expect(lookUp(name)).toEqual(lookUp("unheard"));
  },
);
