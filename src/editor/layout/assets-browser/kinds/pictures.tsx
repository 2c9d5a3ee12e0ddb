import { files } from "desktop-shell/page";
import { File, ImageOff, type LucideIcon } from "lucide-react";
import { type ComponentType, useCallback, useEffect, useRef, useState } from "react";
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

/**
 * The address of a picture that may be overwritten: the page goes on showing what it knows under an address. Absent until the
 * file is found; `check` looks again.
 */
export function usePictureAddress(path: string): { address: string | undefined; check(): Promise<void> } {
	const [address, setAddress] = useState<string>();
	const shown = useRef<string>(null);
	const check = useCallback(async () => {
		const status = await files.stat(path);
		if (shown.current === path) {
			setAddress(status ? `${path}?${status.modified}` : undefined);
		}
	}, [path]);
	useEffect(() => {
		shown.current = path;
		void check();
		return () => {
			shown.current = null;
		};
	}, [path, check]);
	return { address, check };
}

/** The file is a picture itself. A damaged one shows as any other file. */
export function FilePicture(asset: AssetProps) {
	const { address } = usePictureAddress(asset.path);
	const [isDamaged, setDamaged] = useState(false);
	if (isDamaged) {
		return <DamagedPicture {...asset} />;
	}
	return address && <img src={address} alt="" draggable={false} className="size-full object-contain" onError={() => setDamaged(true)} />;
}

const DamagedPicture = icon(ImageOff, { className: "text-muted-foreground/60" });
export const UnknownPicture = icon(File, { className: "text-muted-foreground/60" });
