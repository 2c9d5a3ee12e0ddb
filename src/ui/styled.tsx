import { type ComponentProps, type ElementType, Fragment, type JSX, type ReactNode } from "react";
import { cn } from "./class-names.ts";

interface Extras<T extends ElementType> {
	defaults?: Partial<ComponentProps<T>>;
	/** Where the component is rendered: a portal, for layers above the page. */
	within?: ElementType<{ children: ReactNode }>;
	/** Adds elements to the content, such as a check mark or an arrow. */
	content?: (children: ReactNode) => ReactNode;
}

/** A component of the UI library in the editor's style. All properties are passed on, and class names are added. */
export function styled<T extends ElementType>(
	Part: T,
	look: string,
	{ defaults, within: Within = Fragment, content }: Extras<T> = {},
): (props: ComponentProps<T>) => JSX.Element {
	// The components' own types are lost when they are stored in a variable.
	const Plain = Part as ElementType<{ className?: string; children?: ReactNode }>;
	return ({ className, ...props }: ComponentProps<T> & { className?: string; children?: ReactNode }) => (
		<Within>
			<Plain {...defaults} {...props} {...(content && { children: content(props.children) })} className={cn(look, className)} />
		</Within>
	);
}
