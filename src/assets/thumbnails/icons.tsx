import { File, ImageOff, type LucideIcon } from "lucide-react";
import { type ComponentType, useState } from "react";
import { cn } from "../../ui/class-names.ts";
import { useImageUrl } from "../../ui/image-url.ts";
import type { AssetProps } from "../kind.ts";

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

/** The file is an image itself. A damaged one shows as any other file. */
export function ImageThumbnail(asset: AssetProps) {
	const { url } = useImageUrl(asset.path);
	const [isDamaged, setDamaged] = useState(false);
	if (isDamaged) {
		return <DamagedThumbnail {...asset} />;
	}
	return url && <img src={url} alt="" draggable={false} className="size-full object-contain" onError={() => setDamaged(true)} />;
}

export const DamagedThumbnail = icon(ImageOff, { className: "text-muted-foreground/60" });
export const UnknownThumbnail = icon(File, { className: "text-muted-foreground/60" });
