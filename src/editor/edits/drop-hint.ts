import { toast } from "../../ui/toaster.tsx";

/** For drops that do nothing: where else they would. Files that are dropped together tell it once. */
export const showDropHint = (text: string): unknown => toast.info(text, { id: "drop-place" });
