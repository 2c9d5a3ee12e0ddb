/*
 * Styles the Radix tabs, which keep the selection and match triggers with contents by `value`.
 */
import { Tabs as Parts } from "radix-ui";
import { styled } from "./styled.tsx";

/** The content of a tab is only rendered while the tab is selected. */
export const Tabs = styled(Parts.Root, "flex flex-col gap-2");
/**
 * The padding of 0.125rem above and below leaves 1.5rem of the height, just what a trigger takes.
 */
export const TabsList = styled(Parts.List, "inline-flex h-7 w-fit shrink-0 items-center gap-0.5 rounded-lg bg-muted p-0.5");
/**
 * Radix sets `data-state`, on which the selected look depends.
 */
export const TabsTrigger = styled(
	Parts.Trigger,
	"inline-flex h-6 grow cursor-default items-center justify-center gap-1.5 rounded-md px-3 text-muted-foreground transition-colors hover:text-foreground disabled:pointer-events-none disabled:opacity-50 data-[state=active]:bg-popover dark:data-[state=active]:bg-secondary data-[state=active]:text-foreground [&_svg]:size-4",
);
export const TabsContent = styled(Parts.Content, "outline-none");
