import { createContext } from "react";

/** The id of the element that names the row, for controls that every row has. */
export const RowNameContext = createContext<string | undefined>(undefined);
