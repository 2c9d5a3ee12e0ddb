import { File, type LucideIcon } from "lucide-react";
import type { ComponentType } from "react";
import { cn } from "../../../../ui/class-names.ts";
import type { AssetProps } from "../asset-kind.ts";

interface IconLook {
	size?: number;
	/** Colour and ring. */
	className?: string;
}

/** For kinds whose files all look alike. */
export function icon(
	Icon: LucideIcon | ComponentType<{ size?: number }>,
	{ size = 64, className }: IconLook = {},
): ComponentType<AssetProps> {
	return () => (
		<span className={cn("grid size-full place-content-center text-foreground/75", className)}>
			<Icon size={size} strokeWidth={1.25} />
		</span>
	);
}

/** The file is a picture itself. */
export const FilePicture = ({ path }: AssetProps) => (
	<img src={path} alt="" draggable={false} loading="lazy" className="size-full object-contain" />
);

export const UnknownPicture = icon(File, { className: "text-muted-foreground/60" });
