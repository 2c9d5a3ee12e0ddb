import type { AbstractMesh } from "korvale";
import { createContext, useContext } from "react";

/** The mesh whose material is shown; none for the parts of a multi-material. */
export const Wearer = createContext<AbstractMesh | null>(null);

export const useWearer = (): AbstractMesh | null => useContext(Wearer);
