import { toast } from "../../ui/toaster.tsx";

/** Tells the user where to drop something that does nothing here; once for several files dropped together. */
export const showDropHint = (text: string): unknown => toast.info(text, { id: "drop-place" });
