/*
 * Provides the pieces of a path navigation, to be nested by the caller: a nav, its list, and items
 * with links, separators or the current page. They hold no state, and a link is a button, so what
 * it does is up to the caller.
 */
import { ChevronRight, Ellipsis } from "lucide-react";
import { Slot } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { styled } from "./styled.tsx";

export const Breadcrumb = (props: ComponentProps<"nav">) => <nav aria-label="breadcrumb" {...props} />;
export const BreadcrumbList = styled("ol", "flex min-w-0 items-center gap-0.5 text-sm text-muted-foreground");
export const BreadcrumbItem = styled("li", "inline-flex min-w-0 items-center");

export function BreadcrumbLink({ asChild, className, ...props }: ComponentProps<"button"> & { asChild?: boolean }) {
	// With `asChild` the only child is rendered with these properties. It may not be a button, so
	// it gets no `type`.
	const Part = asChild ? Slot.Root : "button";
	return (
		<Part
			{...(asChild ? {} : { type: "button" })}
			{...props}
			className={cn("truncate rounded-sm px-1 transition-colors hover:bg-accent hover:text-foreground", className)}
		/>
	);
}

/** The current page or folder. */
export function BreadcrumbPage({ className, ...props }: ComponentProps<"span">) {
	return <span aria-current="page" {...props} className={cn("truncate px-1 text-foreground", className)} />;
}

/**
 * Hidden from screen readers, as it is mere decoration; children replace the arrow.
 */
export function BreadcrumbSeparator({ children, ...props }: ComponentProps<"li">) {
	return (
		<li role="presentation" aria-hidden {...props}>
			{children ?? <ChevronRight className="size-3 shrink-0 opacity-60" />}
		</li>
	);
}

export const BreadcrumbEllipsis = () => <Ellipsis aria-hidden className="size-4" />;
