/*
 * Styles Radix hover cards and gives the content a portal to render in.
 */
import { HoverCard as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { styled } from "./styled.tsx";

/**
 * Props come last, so a caller can replace either delay of 150 ms.
 */
export const HoverCard = (props: ComponentProps<typeof Parts.Root>) => <Parts.Root openDelay={150} closeDelay={150} {...props} />;
export const HoverCardTrigger = Parts.Trigger;
export const HoverCardContent = styled(
	Parts.Content,
	"z-50 m-1 w-64 rounded-lg border bg-popover p-3 text-popover-foreground shadow-layer outline-none layer-motion",
	{ within: Parts.Portal },
);
