import type { ComponentProps } from "react";
import { styled } from "./styled.tsx";

/** The toolbar of a panel: buttons of size "sm" or "icon", and a search field on the right. It needs an `aria-label`. */
export const PanelToolbar = styled(
	(props: ComponentProps<"div">) => <div role="toolbar" {...props} />,
	"flex h-9 w-full shrink-0 items-center gap-1 border-b px-1",
);
