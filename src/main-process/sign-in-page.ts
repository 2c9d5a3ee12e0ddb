/** What the browser shows after a sign-in. Its own address holds the answer, which it hands over before it closes itself. */
export const callbackPage = `<!doctype html>
<html lang="en">
	<head>
		<meta charset="utf-8" />
		<title>Korvale Editor</title>
		<style>
			body { margin: 0; min-height: 100vh; display: flex; flex-direction: column; align-items: center; justify-content: center;
				gap: 12px; background: #18181b; color: #fafafa; font-family: system-ui, sans-serif; }
			h1 { margin: 0; font-size: 24px; }
			p { margin: 0; }
			small { color: #a1a1aa; }
			a { color: #5eead4; }
		</style>
	</head>
	<body>
		<h1>Authentication Successful</h1>
		<p>Redirecting back to Korvale Editor...</p>
		<small>If nothing happens, use the link below.</small>
		<a id="link">Open Korvale Editor</a>
		<script>
			const address = "korvale-editor://oauth" + location.hash;
			document.getElementById("link").href = address;
			fetch(location.pathname, { method: "POST", body: location.hash })
				.then((answer) => {
					if (!answer.ok) throw new Error();
				})
				.catch(() => location.assign(address));
			setTimeout(() => window.close(), 1500);
		</script>
	</body>
</html>
`;
