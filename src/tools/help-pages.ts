/** The help pages of the menus; null is a separator. */
export const helpPages: ({ text: string; url: string } | null)[] = [
	{ text: "Editor Documentation...", url: "https://editor.korvale.example/documentation" },
	{ text: "Korvale Documentation...", url: "https://doc.korvale.example" },
	null,
	{ text: "Korvale Forum...", url: "https://forum.korvale.example" },
	null,
	{ text: "Report an Issue...", url: "https://forum.korvale.example/c/bugs" },
];
