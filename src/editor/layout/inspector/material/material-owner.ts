import type { AbstractMesh } from "korvale";
import { createContext, useContext } from "react";

/** The mesh whose material is shown; none for the parts of a multi-material. */
export const MaterialOwner = createContext<AbstractMesh | null>(null);

export const useMaterialOwner = (): AbstractMesh | null => useContext(MaterialOwner);
