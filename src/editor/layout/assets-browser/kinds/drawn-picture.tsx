import { type ComponentType, useEffect, useState } from "react";
import { computeOrGetThumbnail, type ThumbnailOptions } from "../../../../loader/thumbnails/thumbnails.ts";
import type { AssetProps } from "../asset-kind.ts";

/** A picture of the asset itself; until it is drawn, and where it can't be, the icon of its kind. */
export function drawnPicture(type: ThumbnailOptions["type"], Icon: ComponentType<AssetProps>): ComponentType<AssetProps> {
	return function DrawnPicture(asset: AssetProps) {
		const { editor, path } = asset;
		const [picture, setPicture] = useState<string | null>(null);
		useEffect(() => {
			const leaving = new AbortController();
			const { signal } = leaving;
			computeOrGetThumbnail(editor, { type, absolutePath: path, signal }).then(
				(drawn) => signal.aborted || setPicture(drawn),
				() => signal.aborted || setPicture(null),
			);
			return () => leaving.abort();
		}, [editor, path]);
		return picture ? <img src={picture} alt="" draggable={false} className="size-full object-contain" /> : <Icon {...asset} />;
	};
}
