/*
 * Draws a piece of code with highlighting and a row of actions. Copying is offered for all code;
 * running it depends on both the surrounding context and the code itself. Pressing the run button
 * hands the extracted command, not the code as written, to the function from the context.
 */
import { cx } from 'class-variance-authority';
import { Play } from 'lucide-react';
import { useContext } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { MarkdownCommandContext } from '../commands.ts';
import { CopyButton } from '../overlays/CopyButton.tsx';
import { HighlightedCode } from './HighlightedCode.tsx';
import { extractShellCommands } from './shell-commands.ts';

export interface CodeBlockProps {
  code: string;
  /** As written after the fence, or a name that the highlighter knows. */
  language?: string | undefined;
  /** `minimal` has no frame: for places that bring their own. */
  mode?: 'full' | 'minimal' | undefined;
  className?: string | undefined;
  /** The window's when absent. */
  forcedTheme?: 'light' | 'dark' | undefined;
}

export function CodeBlock({ code, language, mode = 'full', className, forcedTheme }: CodeBlockProps) {
  const t = useT();
  const runCommand = useContext(MarkdownCommandContext);
  // Falsy when the context gives no function or no command is found in the code, and then the
  // button to run it is left out.
  const command = runCommand && extractShellCommands(code, language);
  // Without a forced theme `colorScheme` is undefined, so React writes no such style and the block
  // inherits the one around it.
  return (
    <div className={cx('code-block', mode === 'full' && 'rich-block', className)} style={{ colorScheme: forcedTheme }}>
      <pre>
        <HighlightedCode code={code} language={language} theme={forcedTheme} />
      </pre>
      <div className="code-block-actions" data-touch-reveal="true" data-search-exclude="true">
        {command && (
          <IconButton
            label={t('chat.runCommandInBackground')}
            isSmall
            onClick={() => runCommand({ type: 'shell', command })}
          >
            <Play />
          </IconButton>
        )}
        <CopyButton content={code} title={t('common.copyCode')} isSmall />
      </div>
    </div>
  );
}
