import { Switch as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

export function Switch({ className, ...props }: ComponentProps<typeof Parts.Root>) {
	return (
		<Parts.Root
			{...props}
			className={cn(
				"inline-flex h-4 w-7 shrink-0 items-center rounded-full bg-input p-0.5 transition-colors focus-visible:outline-offset-1 disabled:opacity-50 data-[state=checked]:bg-primary",
				className,
			)}
		>
			<Parts.Thumb className="size-3 rounded-full bg-white shadow-sm transition-transform data-[state=checked]:translate-x-3" />
		</Parts.Root>
	);
}
