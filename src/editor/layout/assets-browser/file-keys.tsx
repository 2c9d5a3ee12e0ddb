import type { PropsWithChildren } from "react";
import { useKeyboardScope } from "../../keyboard-scope.ts";
import { tellFailure } from "../../tell-failure.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";
import { pasteFiles } from "./work/paste.ts";

/** Who copies, pastes or selects in the panel, by key or by the window's menu, means files. */
export function FileKeys({ browser, children }: PropsWithChildren<{ browser: EditorAssetsBrowser }>) {
	const root = useKeyboardScope({
		copy: () => browser.copySelectedFiles(),
		selectAll: () => browser.selectAll(),
		paste: () => pasteFiles(browser).catch((error) => tellFailure(browser.props.editor, error)),
	});
	return (
		<div ref={root} className="contents">
			{children}
		</div>
	);
}
