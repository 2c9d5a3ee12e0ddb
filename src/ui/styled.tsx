import { type ComponentProps, type ElementType, Fragment, type JSX, type ReactNode } from "react";
import { cn } from "./class-names.ts";

interface Extras {
	/** What holds the part: a portal, for layers above the page. */
	within?: ElementType<{ children: ReactNode }>;
	/** Adds to the content, a mark or an arrow. */
	content?: (children: ReactNode) => ReactNode;
}

/** A part of the toolkit in the looks of the editor. All its options pass through; a class given to it is added. */
export function styled<T extends ElementType>(
	Part: T,
	look: string,
	{ within: Within = Fragment, content }: Extras = {},
): (props: ComponentProps<T>) => JSX.Element {
	// The parts' own types don't survive being held in a variable.
	const Plain = Part as ElementType<{ className?: string; children?: ReactNode }>;
	return ({ className, ...props }: ComponentProps<T> & { className?: string; children?: ReactNode }) => (
		<Within>
			<Plain {...props} {...(content && { children: content(props.children) })} className={cn(look, className)} />
		</Within>
	);
}
