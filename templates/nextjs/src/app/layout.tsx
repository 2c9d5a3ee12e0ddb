/*
 * Wraps the pages in the HTML document and ends its body with a small script, which replaces the
 * page's content by a notice when it was opened from a file.
 */
import type { Metadata } from "next";
import type { ReactNode } from "react";
import "./globals.css";

export const metadata: Metadata = { title: "My game", icons: "data:," };

/** Browsers load none of the game's code from files. */
const fileNotice = `if (location.protocol === "file:") document.body.textContent = "This game needs a web server: browsers don't start games from files."`;

export default function RootLayout({ children }: { children: ReactNode }) {
	return (
		<html lang="en">
			<body>
				{children}
				<script dangerouslySetInnerHTML={{ __html: fileNotice }} />
			</body>
		</html>
	);
}
