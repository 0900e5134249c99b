import { createContext, Fragment, type MouseEvent, memo, useContext, useMemo, useState } from 'react';
import { shortenMiddle } from '../assistant/short-text';
import { useUiStrings } from '../strings';
import { useImageViewer } from '../viewer/context';
import { CodeBlock } from './code-block';
import { blocksDirection } from './direction';
import { type InlineNode, plainText } from './inline';
import { type Align, createParser, type MarkdownBlock } from './parse';
import { isPathLike, splitPaths } from './paths';

/** What happens when a person clicks a path in an answer; without a handler paths are plain code. */
export const PathHandlerContext = createContext<((path: string) => void) | null>(null);

export function PathChip({ path }: { path: string }) {
  const open = useContext(PathHandlerContext);
  const shared = { className: 'av-path-chip', dir: 'ltr', title: path, children: shortenMiddle(path, 60) } as const;
  return open ? <button type="button" {...shared} onClick={() => open(path)} /> : <code {...shared} />;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const pathOf = (address: string) => address.split(/[?#]/)[0]!;
const lastSegment = (address: string) => decoded(pathOf(address).split('/').filter(Boolean).at(-1) ?? '');

function Link({ node }: { node: Extract<InlineNode, { type: 'link' }> }) {
  const openViewer = useImageViewer();
  const openPath = useContext(PathHandlerContext);
  const { href } = node;
  const staysHere = /^(?:#|\/(?!\/))/.test(href);
  /** A link to a file leads nowhere from this page: it opens as a path does. */
  const path = /^(?:[a-z][a-z0-9+.-]*:|\/\/)/i.test(href) ? '' : decoded(pathOf(href));
  const showFile = (event: MouseEvent) => {
    if (!path || !openPath || event.defaultPrevented) return;
    event.preventDefault();
    openPath(path);
  };
  const showPicture = (event: MouseEvent) => {
    if (!node.image || !openViewer || !/^(?:https?:|\/(?!\/))/i.test(href)) return;
    if (event.button !== 0 || event.metaKey || event.ctrlKey || event.shiftKey) return;
    event.preventDefault();
    const label = plainText(node.children);
    const name = label || lastSegment(href) || 'image';
    openViewer([{ file: { id: href, url: href, name, kind: 'image' }, src: href, ...(label && { caption: label }) }], 0);
  };
  return (
    <a
      href={href}
      target={staysHere ? undefined : '_blank'}
      rel="noopener noreferrer nofollow"
      referrerPolicy="no-referrer"
      onClick={(event) => {
        showPicture(event);
        showFile(event);
      }}
    >
      <Inline nodes={node.children} plain />
    </a>
  );
}

/** `plain` leaves paths as text: a button can't stand inside a link. */
function Inline({ nodes, plain }: { nodes: InlineNode[]; plain?: boolean }) {
  return nodes.map((node, index) => {
    const key = `${index}`;
    switch (node.type) {
      case 'text':
        if (plain) return node.text;
        return splitPaths(node.text).map((piece, at) =>
          piece.path ? <PathChip key={`${key}.${at}`} path={piece.text} /> : <Fragment key={`${key}.${at}`}>{piece.text}</Fragment>,
        );
      case 'code':
        return isPathLike(node.text) && !plain ? <PathChip key={key} path={node.text} /> : <code key={key}>{node.text}</code>;
      case 'break':
        return <br key={key} />;
      case 'link':
        return <Link key={key} node={node} />;
      default: {
        const Tag = node.type;
        return (
          <Tag key={key}>
            <Inline nodes={node.children} plain={plain} />
          </Tag>
        );
      }
    }
  });
}

const LONG_CELL = 140;

function LongCell({ nodes }: { nodes: InlineNode[] }) {
  const [open, setOpen] = useState(false);
  if (plainText(nodes).length <= LONG_CELL) return <Inline nodes={nodes} />;
  const toggle = () => setOpen(!open);
  return (
    <div
      role="button"
      tabIndex={0}
      className="av-cell"
      aria-expanded={open}
      title={open ? undefined : 'Show all'}
      onClick={(event) => !(event.target as Element).closest('a, button') && toggle()}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
        event.preventDefault();
        toggle();
      }}
    >
      <Inline nodes={nodes} />
    </div>
  );
}

const alignment = (align: Align[], column: number) => ({ textAlign: align[column] ?? 'start' }) as const;

const Row = memo(function Row({ cells, align }: { cells: InlineNode[][]; align: Align[] }) {
  return (
    <tr>
      {cells.map((cell, column) => (
        <td key={`${column}`} style={alignment(align, column)}>
          <LongCell nodes={cell} />
        </td>
      ))}
    </tr>
  );
});

function Table({ block }: { block: Extract<MarkdownBlock, { type: 'table' }> }) {
  const strings = useUiStrings();
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table is scrolled with the keyboard
    <section className="av-table-wrap" tabIndex={0} aria-label={strings.table}>
      <table dir={blocksDirection([block])}>
        <thead>
          <tr>
            {block.head.map((cell, column) => (
              <th key={`${column}`} style={alignment(block.align, column)}>
                <Inline nodes={cell} />
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {block.rows.map((row, index) => (
            <Row key={`${index}`} cells={row} align={block.align} />
          ))}
        </tbody>
      </table>
    </section>
  );
}

const Block = memo(function Block({ block }: { block: MarkdownBlock }) {
  switch (block.type) {
    case 'heading': {
      const Tag = `h${Math.max(2, block.level)}` as 'h2';
      return (
        <Tag dir="auto">
          <Inline nodes={block.children} />
        </Tag>
      );
    }
    case 'paragraph':
      return (
        <p dir="auto">
          <Inline nodes={block.children} />
        </p>
      );
    case 'code':
      return <CodeBlock language={block.language} text={block.text} />;
    case 'rule':
      return <hr />;
    case 'quote':
      return (
        <blockquote dir={blocksDirection(block.children)}>
          <Blocks blocks={block.children} />
        </blockquote>
      );
    case 'table':
      return <Table block={block} />;
    case 'list': {
      const Tag = block.ordered ? 'ol' : 'ul';
      return (
        <Tag dir={blocksDirection([block])} start={block.ordered ? block.start : undefined}>
          {block.items.map((item, index) => (
            <Item key={`${index}`} blocks={item} />
          ))}
        </Tag>
      );
    }
  }
});

const Blocks = ({ blocks }: { blocks: MarkdownBlock[] }) => blocks.map((block, index) => <Block key={`${index}`} block={block} />);

const Item = memo(function Item({ blocks }: { blocks: MarkdownBlock[] }) {
  return (
    <li dir={blocksDirection(blocks)}>
      <Blocks blocks={blocks} />
    </li>
  );
});

/** Draws an answer. While it streams, only the blocks, table rows and list items whose text changed are parsed and drawn again. */
export const Markdown = memo(function Markdown({ text }: { text: string }) {
  const parse = useMemo(createParser, []);
  const blocks = useMemo(() => parse(text), [parse, text]);
  return (
    <div className="av-prose" dir={blocksDirection(blocks)}>
      <Blocks blocks={blocks} />
    </div>
  );
});
