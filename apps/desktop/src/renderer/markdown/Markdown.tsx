import 'katex/dist/katex.min.css';
import { cx } from 'class-variance-authority';
import {
  type ComponentProps,
  createContext,
  Fragment,
  type MouseEvent,
  memo,
  useContext,
  useMemo,
  useState,
} from 'react';
import ReactMarkdown, { type Components, type ExtraProps, type Options } from 'react-markdown';
import rehypeKatex from 'rehype-katex';
import rehypeRaw from 'rehype-raw';
import remarkGfm from 'remark-gfm';
import remarkMath from 'remark-math';
import { autoLinkMarkdown } from './autolink.ts';
import { BlockBoundary } from './blocks/BlockBoundary.tsx';
import { Fence, type FenceContent } from './blocks/Fence.tsx';
import { KATEX_OPTIONS } from './blocks/katex-options.ts';
import { readLinkTarget, transformUrl } from './links.ts';
import { keepSafeHtml, showAllTags, showMentionedTags } from './safe-html.ts';
import { foldSections } from './sections.ts';
import { type MarkdownBlock, mustStayWhole, splitMarkdown } from './split-blocks.ts';

export interface MarkdownProps {
  /** The source. */
  children: string;
  /** `full` has headings for a document, `minimal` for an answer. */
  mode?: 'minimal' | 'full' | undefined;
  className?: string | undefined;
  id?: string | undefined;
  onUrlClick?: ((url: string) => void) | undefined;
  onFileClick?: ((path: string) => void) | undefined;
  /** Lets the reader fold the sections below headings. */
  collapsible?: boolean | undefined;
  /** Somebody typed the text: tags in it are meant to be read. */
  showTags?: boolean | undefined;
  /** The text may still grow. */
  isStreaming?: boolean | undefined;
  /** A message that begins with a diagram shows it without the button that enlarges it. */
  hideFirstMermaidExpand?: boolean | undefined;
}

/** Turns Markdown into the window's rich text. Of a text that grows, only the last block is rendered again. */
export function Markdown(props: MarkdownProps) {
  const { mode = 'minimal', className, onUrlClick, onFileClick } = props;
  const { collapsible = false, showTags = false, isStreaming = false, hideFirstMermaidExpand = true } = props;
  const source = isStreaming ? props.children.replace(BEGUN_LIST, '') : props.children;
  const plugins = collapsible ? FOLDING_PLUGINS : showTags ? TYPED_PLUGINS : REHYPE_PLUGINS;
  const firstDiagram = hideFirstMermaidExpand ? findFirstDiagram(source) : undefined;
  const context = useMemo(() => ({ onUrlClick, onFileClick, firstDiagram }), [onUrlClick, onFileClick, firstDiagram]);
  // What has come in blocks stays so: its end would otherwise render everything once more.
  const [hasStreamed, setStreamed] = useState(isStreaming);
  if (isStreaming && !hasStreamed) setStreamed(true);
  const isWhole = collapsible || (!isStreaming && (!hasStreamed || mustStayWhole(source)));
  const blocks = useMemo<MarkdownBlock[]>(
    () => (isWhole ? [{ content: source, start: 0 }] : splitMarkdown(source)),
    [source, isWhole],
  );
  return (
    <div
      className={cx('markdown-content', className)}
      data-mode={mode}
      data-streaming={isStreaming || undefined}
      onClickCapture={keepPage}
      onAuxClick={keepPage}
    >
      <MarkdownContext value={context}>
        {blocks.map(({ content, start, fence }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: blocks only join at the end, and equal ones must differ
          <Fragment key={index}>
            {/* As in a text that is read as a whole: annotations count the characters. */}
            {index > 0 && '\n'}
            {fence ? (
              <FenceInContext {...fence} offset={start} />
            ) : (
              <Block source={content} start={start} plugins={plugins} />
            )}
          </Fragment>
        ))}
      </MarkdownContext>
    </div>
  );
}

/** The first sign of a list, which until the next one makes a heading of the lines above it. */
const BEGUN_LIST = /\n[ \t>]*(?:-+|=+)[ \t]*$/;

interface BlockProps {
  source: string;
  /** Offset in the whole text. */
  start: number;
  plugins: typeof REHYPE_PLUGINS;
}

const Block = memo(function Block({ source, start, plugins }: BlockProps) {
  return (
    <BlockBoundary
      // What could not be drawn may be whole with the next word.
      attempt={source}
      message="[Markdown] Rendering failed, showing the source:"
      fallback={<div className="whitespace-pre-wrap">{source}</div>}
    >
      <BlockStartContext value={start}>
        <ReactMarkdown
          remarkPlugins={REMARK_PLUGINS}
          rehypePlugins={plugins}
          components={COMPONENTS}
          urlTransform={transformUrl}
        >
          {autoLinkMarkdown(source)}
        </ReactMarkdown>
      </BlockStartContext>
    </BlockBoundary>
  );
});

const BlockStartContext = createContext(0);

interface MarkdownContextValue extends Pick<MarkdownProps, 'onUrlClick' | 'onFileClick'> {
  /** Source of the diagram that shows no button. */
  firstDiagram: string | undefined;
}

const MarkdownContext = createContext<MarkdownContextValue>({ firstDiagram: undefined });

// Dollars in pairs only: the source has its formulas rewritten, and prices are none.
const REMARK_PLUGINS: Options['remarkPlugins'] = [remarkGfm, [remarkMath, { singleDollarTextMath: false }]];
const REHYPE_PLUGINS: NonNullable<Options['rehypePlugins']> = [
  showMentionedTags,
  rehypeRaw,
  keepSafeHtml,
  [rehypeKatex, KATEX_OPTIONS],
];
const FOLDING_PLUGINS: typeof REHYPE_PLUGINS = [...REHYPE_PLUGINS, foldSections];
const TYPED_PLUGINS: typeof REHYPE_PLUGINS = [showAllTags, ...REHYPE_PLUGINS];

const COMPONENTS: Components = { a: Link, pre: Preformatted, code: Code, table: Table, img: Picture };

function findFirstDiagram(source: string): string | undefined {
  return /^\s*```mermaid\n([\s\S]*?)(?:\n?```)/.exec(source)?.[1];
}

/** No link of an answer leads the window away, whoever has drawn it. */
function keepPage(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest('a')) event.preventDefault();
}

function Link({ node, href, children, ...props }: ComponentProps<'a'> & ExtraProps) {
  const { onUrlClick, onFileClick } = useContext(MarkdownContext);
  const open = () => {
    const written = String(node?.properties.href ?? '').trim();
    const target = readLinkTarget(written || textOf(node).trim());
    if (target?.type === 'url') onUrlClick?.(target.url);
    if (target?.type === 'file') onFileClick?.(target.path);
  };
  return (
    <a {...props} href={href || undefined} onClick={open}>
      {children}
    </a>
  );
}

function Preformatted({ node, children }: ComponentProps<'pre'> & ExtraProps) {
  const [code] = node?.children ?? [];
  if (code?.type !== 'element' || code.tagName !== 'code') return <pre>{children}</pre>;
  return <FenceInContext {...readFence(code)} />;
}

function Code({ node, className, children }: ComponentProps<'code'> & ExtraProps) {
  const { start, end } = node?.position ?? {};
  if (node && start?.line !== end?.line) return <FenceInContext {...readFence(node)} />;
  return <code className={cx('inline-code', className)}>{children}</code>;
}

const FenceInContext = memo(function FenceInContext({ language, code, offset }: FenceContent) {
  const { firstDiagram } = useContext(MarkdownContext);
  const start = useContext(BlockStartContext);
  return <Fence language={language} code={code} offset={start + offset} isFirstDiagram={code === firstDiagram} />;
});

type Element = NonNullable<ExtraProps['node']>;

function readFence(code: Element): FenceContent {
  const classes = String(code.properties.className ?? '').replaceAll(',', ' ');
  return {
    language: /language-([\w-]+)/.exec(classes)?.[1],
    code: textOf(code).replace(/\n$/, ''),
    offset: code.position?.start.offset ?? 0,
  };
}

function textOf(node: Element | undefined): string {
  return (node?.children ?? [])
    .map((child) => (child.type === 'text' ? child.value : child.type === 'element' ? textOf(child) : ''))
    .join('');
}

function Table({ children, dir }: ComponentProps<'table'>) {
  return (
    <div className="rich-block table-block">
      <table className="data-table" dir={dir}>
        {children}
      </table>
    </div>
  );
}

function Picture({ node, alt, ...props }: ComponentProps<'img'> & ExtraProps) {
  const [hasFailed, setFailed] = useState(false);
  if (!props.src || hasFailed) return alt;
  return <img loading="lazy" {...props} alt={alt ?? ''} onError={() => setFailed(true)} />;
}
