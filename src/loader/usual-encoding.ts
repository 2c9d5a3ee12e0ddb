const encodings: Record<string, string> = {
	"zh-tw": "big5",
	"zh-hk": "big5",
	zh: "gb18030",
	ja: "shift_jis",
	ko: "euc-kr",
	ru: "windows-1251",
	uk: "windows-1251",
	be: "windows-1251",
	bg: "windows-1251",
	sr: "windows-1251",
};

/** In which older programs write names, where this language is spoken. */
export function findUsualEncoding(language = globalThis.navigator?.language ?? ""): string {
	const lower = language.toLowerCase();
	return encodings[lower] ?? encodings[lower.split("-")[0]!] ?? "windows-1252";
}
