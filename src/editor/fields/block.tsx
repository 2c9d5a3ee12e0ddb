import { styled } from "../../ui/styled.tsx";

/** Sets some fields off from the others. */
export const EditorInspectorBlockField = styled("div", "flex w-full flex-col gap-1 rounded-md bg-muted/50 p-1.5");
