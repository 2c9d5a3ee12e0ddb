/*
 * Shows a Markdown file in the inspector. The text is loaded by its path and rendered with
 * replacements for code blocks and links, while image addresses are resolved against the folder of
 * the file.
 */
import { files, paths, system } from "desktop-shell/page";
import { FileText } from "lucide-react";
import { Children, isValidElement, type ReactNode } from "react";
import Markdown, { type Components, defaultUrlTransform } from "react-markdown";
import type { FileInspectorObject } from "../../tools/assets/file-inspector-object.ts";
import { Callout } from "../../ui/callout.tsx";
import { readElementText } from "../../ui/element-text.ts";
import { useLoaded } from "../../ui/use-loaded.ts";
import { FilePreview } from "./header.tsx";

/** Other schemes could start a program. */
const isOpened = (href: string) => /^(https?|mailto):/i.test(href);

/**
 * Reduces each child to text and joins them with spaces: a bold "Read" followed by an italic "me"
 * gives "Read me".
 */
const getPlainParts = (children: ReactNode) =>
	Children.toArray(children)
		.map((part) => (isValidElement(part) ? readElementText(part) : String(part)))
		.join(" ");

const components: Components = {
	// Fenced code arrives with a line break at its end, which would show as an empty line.
	pre: ({ children }) => (
		<Callout>
			<pre className="whitespace-pre-wrap font-mono text-sm wrap-anywhere">{readElementText(children).replace(/\n$/, "")}</pre>
		</Callout>
	),
	// A button can't navigate the editor's page away. Addresses such as "notes.md" or a missing
	// one do nothing when clicked.
	a: ({ href = "", children }) => (
		<button
			type="button"
			role="link"
			title={href}
			className="text-link underline-offset-4 hover:underline"
			onClick={() => isOpened(href) && system.openUrl(href)}
		>
			{getPlainParts(children)}
		</button>
	),
};

const textLook =
	"flex flex-col gap-2 wrap-anywhere [&_h1]:text-lg [&_h1]:font-bold [&_h2]:text-lg [&_h2]:font-semibold [&_h3]:font-semibold [&_ol]:list-decimal [&_ol]:pl-5 [&_ul]:list-disc [&_ul]:pl-5 [&_img]:max-w-full";

/**
 * Defined outside the component, so that each render passes the same function to useLoaded.
 */
const readText = (path: string) => files.readText(path);

export function EditorInspectorMarkdownComponent({ object: { absolutePath }, object }: { object: FileInspectorObject }) {
	const text = useLoaded(absolutePath, readText);
	/** Images lie beside the text that names them. */
	const findImage = (url: string, key: string) =>
		key === "src" && !/^([a-z]+:|\/)/i.test(url) ? paths.join(paths.dirname(absolutePath), decodeURI(url)) : defaultUrlTransform(url);
	// For /docs/read.md, the image "pics/a%20b.png" is sought at "/docs/pics/a b.png".
	return (
		<FilePreview icon={FileText} object={object}>
			<div className={textLook}>
				<Markdown components={components} urlTransform={findImage}>
					{text}
				</Markdown>
			</div>
		</FilePreview>
	);
}
