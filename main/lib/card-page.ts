// Pages that the user's browser shows for Velmora: a card in the colours of the application.

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);
}

/** `card` is the HTML of the card, and `style` the CSS that only this card needs. */
export function cardPage(title: string, style: string, card: string): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)}</title>
<style>
:root { color-scheme: light dark; --page: #f3ebdf; --card: #fffcf6; --ink: #1d2826; --dim: #4f5b57; --line: #e0d5c4 }
@media (prefers-color-scheme: dark) { :root { --page: #0e1a1c; --card: #16282a; --ink: #dde9e4; --dim: #9bb1ab; --line: #233c3e } }
* { box-sizing: border-box }
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: var(--page); color: var(--ink); font: 16px/1.5 system-ui, sans-serif }
main { width: min(420px, calc(100vw - 32px)); margin: 24px 0; padding: 32px; border: 1px solid var(--line); border-radius: 20px; background: var(--card) }
h1 { margin: 0 0 8px; font-size: 22px; line-height: 1.25 }
p { margin: 0 0 16px; color: var(--dim) }
${style}
</style>
</head>
<body><main>${card}</main></body>
</html>
`;
}
