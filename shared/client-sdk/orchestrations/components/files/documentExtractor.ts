/*
 * Declares a document extraction step with two modes. The text and error ports have no condition
 * of their own here, while the hidden `fields` port, the model and the target fields depend on
 * `extraction_mode` being `fields`. That port's schema gets one property for each named target
 * field.
 */
import { isFilledText, isString, valueAt } from "../../../validation/values.ts";
import {
  anyInput,
  dataOutput,
  errorMode,
  errorOutput,
  hidden,
  textOutput,
  type FieldCondition,
  type OrchestrationComponent,
} from "../component.ts";

const extractsFields: FieldCondition = { field: "extraction_mode", in: ["fields"] };

export const documentExtractor: OrchestrationComponent = {
  key: "native.document-extractor",
  name: "文档提取",
  description: "从文档中提取正文或结构化字段。",
  category: "文件与知识",
  glyph: "文",
  role: "step",
  inputs: anyInput,
  outputs: [
    textOutput("out"),
    {
      ...hidden(
        dataOutput("fields", ({ targetFields }) => ({
          type: "object",
          properties: Object.fromEntries(
            (Array.isArray(targetFields) ? targetFields : []).flatMap((field: unknown) => {
              // A target field may be plain text or a record with a `name`.
              const name = isString(field) ? field : valueAt(field, "name");
              // Only the names are known, so the values are `any`. A name given twice makes one
              // property.
              return isFilledText(name) ? [[name.trim(), { type: "any" as const }]] : [];
            }),
          ),
        })),
      ),
      when: extractsFields,
    },
    errorOutput,
  ],
  fields: {
    /** Without any, the files that come in. */
    attachments: { type: "array", default: [] },
    model: { type: "string", default: "", resource: "model", visibleWhen: extractsFields, mandatory: true },
    instruction: { type: "string", default: "" },
    extraction_mode: { type: "string", enum: ["full_text", "fields"], default: "full_text" },
    targetFields: { type: "array", default: [], visibleWhen: extractsFields, mandatory: true },
    output_format: { type: "string", enum: ["markdown", "text", "json"], default: "markdown" },
    errorMode,
  },
};
