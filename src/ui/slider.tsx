import { Slider as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

/** Tells every moving value (`onValueChange`) and the released one (`onValueCommit`). */
export function Slider({ className, "aria-label": label, ...props }: ComponentProps<typeof Parts.Root>) {
	const values = props.value ?? props.defaultValue ?? [props.min ?? 0];
	return (
		<Parts.Root
			{...props}
			className={cn("relative flex h-6 w-full touch-none select-none items-center data-[disabled]:opacity-50", className)}
		>
			<Parts.Track className="relative h-1 w-full grow overflow-hidden rounded-full bg-input">
				<Parts.Range className="absolute h-full bg-primary" />
			</Parts.Track>
			{values.map((_, index) => (
				<Parts.Thumb
					// biome-ignore lint/suspicious/noArrayIndexKey: a thumb is known by its place
					key={index}
					aria-label={label}
					className="block size-3 rounded-full border border-black/20 bg-white shadow-sm hover:scale-110 focus-visible:outline-offset-1"
				/>
			))}
		</Parts.Root>
	);
}
