import { FileMusic } from "lucide-react";
import { inspectFile } from "./inspect.ts";
import type { AssetKind } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";

export const sound: AssetKind = { Picture: icon(FileMusic), open: inspectFile };
