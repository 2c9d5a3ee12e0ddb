/*
 * A Radix label that fades while the peer element before it is disabled.
 */
import { Label as Parts } from "radix-ui";
import { styled } from "./styled.tsx";

export const Label = styled(Parts.Root, "select-none peer-disabled:opacity-50");
