export interface CallbackPageOptions {
  title: string;
  isSuccess: boolean;
  errorDetail?: string | undefined;
}

/** What the browser shows at the end of a sign-in. The texts may come from anywhere. */
export function generateCallbackPage({ title, isSuccess, errorDetail }: CallbackPageOptions): string {
  const failure = errorDetail ? `Authorization failed: ${errorDetail}` : 'Authorization failed';
  const hint = isSuccess ? 'You can now return to the application.' : 'Please close this window and try again.';
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1.0">
    <title>Orvik - ${escapeHtml(title)}</title>
    <style>
      :root { color-scheme: light dark; }
      body {
        min-height: 100vh; margin: 0; display: grid; place-content: center; justify-items: center; gap: 16px;
        font: 15px/1.5 system-ui, sans-serif;
        background: light-dark(#f2f3f4, #0d0e10); color: light-dark(#1c1d1f, #ececee);
      }
      .status { max-width: 440px; padding: 16px 24px; border: 1px solid; border-radius: 10px; text-align: center; }
      .success { color: light-dark(#14683c, #7fd6a2); background: light-dark(#e7f5ec, #12261b); }
      .failure { color: light-dark(#a32222, #f19a9a); background: light-dark(#fbeaea, #2b1414); }
      .hint { color: light-dark(#5c5f66, #a0a3aa); }
    </style>
  </head>
  <body>
    <div class="status ${isSuccess ? 'success' : 'failure'}">${escapeHtml(isSuccess ? 'Authorization successful' : failure)}</div>
    <div class="hint">${hint}</div>${isSuccess ? '\n    <script>setTimeout(() => window.close(), 1500);</script>' : ''}
  </body>
</html>
`;
}

function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
