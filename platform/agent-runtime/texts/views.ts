import {
  JSON_RENDER_SNAPSHOT_LANGUAGE,
  VISUALIZATION_LANGUAGE,
} from "@corvane/client-sdk/structuredViews/blocks.ts";

/** The fenced blocks that the transcript draws. It describes formats, so one language serves all. */
export const VIEW_FORMATS = `Answers are shown as Markdown. Where a chart or a dashboard says more than prose or a table, add a fenced block of JSON, with its texts in the user's language:
- ${VISUALIZATION_LANGUAGE}: {"type":"bar"|"line"|"area"|"pie"|"timeline","title":"…","columns":[{"id":"a","label":"…"},{"id":"b","label":"…"}],"rows":[["Q1",12]],"source":{"recordCount":<number of rows>,"excludedRecords":0},"encoding":{"x":"a","y":["b"]}}
- ${JSON_RENDER_SNAPSHOT_LANGUAGE}: {"version":1,"type":"json-render","id":"ui-1","title":"…","fallbackText":"…","spec":{"root":"r","elements":{"r":{"type":"Stack","props":{},"children":[]}}}} with Stack, Grid{columns}, Card{title}, Tabs{labels}, Text{text}, Table{columns,rows}, Metric{label,value,suffix}, MetricStrip{items:[{label,value}]}, BarChart{title,items:[{label,value}]}, Progress{label,value}.`;
