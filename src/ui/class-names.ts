import { type ClassValue, clsx } from "clsx";
import { twMerge } from "tailwind-merge";

/** Joins class names. If two of them set the same property, the later one wins. */
export function cn(...names: ClassValue[]): string {
	return twMerge(clsx(names));
}
