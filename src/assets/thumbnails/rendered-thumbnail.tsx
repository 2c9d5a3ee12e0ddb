/*
 * Builds a thumbnail component for one type of asset. The image has three states that decide what
 * shows: undefined while it is awaited (a spinner), a string once it is drawn, and null if drawing
 * failed (the icon).
 */
import { type ComponentType, useEffect, useState } from "react";
import { computeOrGetThumbnail, type ThumbnailOptions } from "../../loader/thumbnails/thumbnails.ts";
import { cn } from "../../ui/class-names.ts";
import { SpinnerUIComponent } from "../../ui/spinner.tsx";
import type { AssetProps } from "../kind.ts";

/** The asset itself, rendered; where it can't be drawn, the icon of its kind. */
export function renderedThumbnail(type: ThumbnailOptions["type"], Icon: ComponentType<AssetProps>): ComponentType<AssetProps> {
	return function RenderedThumbnail(asset: AssetProps) {
		const { editor, path } = asset;
		const [image, setImage] = useState<string | null>();
		// `type` needn't be a dependency, since it is fixed for each component that is made.
		useEffect(() => {
			const leaving = new AbortController();
			const { signal } = leaving;
			// Both handlers check the signal, so a late result for a previous path can't replace
			// the image of the present one.
			computeOrGetThumbnail(editor, { type, absolutePath: path, signal }).then(
				(drawn) => signal.aborted || setImage(drawn),
				() => signal.aborted || setImage(null),
			);
			return () => leaving.abort();
		}, [editor, path]);
		if (image) {
			const ring = "rounded-lg outline-2 outline-blue-500 -outline-offset-2";
			return <img src={image} alt="" draggable={false} className={cn("m-auto h-full", ring)} />;
		}
		return image === undefined ? <SpinnerUIComponent width={50} wrapperClass="m-auto" /> : <Icon {...asset} />;
	};
}
