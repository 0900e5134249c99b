/*
 * Draws Markdown text as React elements. Markdown hands its text to Prose, which reads it into
 * blocks with a reader kept as long as the answer is mounted; Blocks and Block draw these, with
 * quotes and list items leading back to Blocks, and Inline draws the words. Contexts decide what a
 * click on a path, link or picture does, so the same answer can open files in one place and show
 * plain code in another. The memo on Block, Row and Item saves work only while the reader gives
 * back the same object for an unchanged piece.
 */
import { itemNumbers } from '@agent-vantle/contract/markdown-forms';
import type { MarkedToken, Tokens } from 'marked';
import { createContext, Fragment, type MouseEvent, memo, useContext, useEffect, useMemo, useState } from 'react';
import { shortenMiddle } from '../assistant/short-text';
import { OrPlain } from '../or-plain';
import { useUiStrings } from '../strings';
import { useImageViewer } from '../viewer/context';
import { CodeBlock } from './code-block';
import { blocksDirection } from './direction';
import { isPathLike, splitPaths } from './paths';
import { createReader, isBreak, plainText, safeHref, textOf, wordsOf } from './reader';

/** What happens when a person clicks a path in an answer; without a handler paths are plain code. */
export const PathHandlerContext = createContext<((path: string) => void) | null>(null);

export function PathChip({ path }: { path: string }) {
  const open = useContext(PathHandlerContext);
  // Only the visible text is shortened; the tooltip and the handler get the full path. The
  // direction is fixed so that right-to-left text around it does not reorder its parts.
  const shared = { className: 'av-path-chip', dir: 'ltr', title: path, children: shortenMiddle(path, 60) } as const;
  return open ? <button type="button" {...shared} onClick={() => open(path)} /> : <code {...shared} />;
}

/**
 * For links, open takes the place of the path handler; PathChip does not look here. A findPicture
 * that gives null leaves the picture as a link.
 */
interface Surroundings {
  findPicture?(address: string): Promise<string | null>;
  open(address: string): void;
}

/** Of a document: what lies beside it, by the addresses that stand in it. */
export const SurroundingsContext = createContext<Surroundings | null>(null);

/**
 * decodeURIComponent throws on a stray percent sign, as in "100%.md"; such a text is kept as it
 * stands.
 */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const pathOf = (address: string) => address.split(/[?#]/)[0]!;
/** Full paths may be written as addresses, and on Windows they begin like one. */
const LOCAL = /^(?:file:\/\/(?:\/(?=[a-z]:))?|(?=[a-z]:[\\/]))/i;

/**
 * Splits before decoding, so an escaped slash stays inside its name: "/files/har%20bour.png" gives
 * "har bour.png". An address of slashes alone gives an empty string.
 */
const lastSegment = (address: string) => decoded(pathOf(address).split('/').filter(Boolean).at(-1) ?? '');

function Link({ token }: { token: Tokens.Link | Tokens.Image }) {
  const openViewer = useImageViewer();
  const openHere = useContext(PathHandlerContext);
  const openPath = useContext(SurroundingsContext)?.open ?? openHere;
  // A local address counts as one only if something can open it. Its href is then just "#", and
  // showFile cancels the jump.
  const isLocal = openPath !== null && LOCAL.test(token.href);
  const href = isLocal ? '#' : safeHref(token.href);
  const words = token.type === 'link' ? (token.tokens as MarkedToken[]) : [];
  const label = plainText(words) || token.text;
  if (!href) return label;
  // "#top" and "/a.png" stay in this tab. "//a.b" names another host, so the second slash rules it
  // out.
  const staysHere = /^(?:#|\/(?!\/))/.test(href);
  /** A link to a file leads nowhere from this page: it opens as a path does. */
  const target = isLocal ? token.href.replace(LOCAL, '') : href;
  const path = !isLocal && /^(?:[a-z][a-z0-9+.-]*:|\/\/)/i.test(href) ? '' : decoded(pathOf(target));
  const showFile = (event: MouseEvent) => {
    if (!path || !openPath || event.defaultPrevented) return;
    event.preventDefault();
    openPath(path);
  };
  const showPicture = (event: MouseEvent) => {
    if (token.type !== 'image' || !openViewer || !/^(?:https?:|\/(?!\/))/i.test(href)) return;
    // Other buttons and modified clicks are not for the viewer, but they still go on to showFile.
    if (event.button !== 0 || event.metaKey || event.ctrlKey || event.shiftKey) return;
    event.preventDefault();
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
        // The picture goes first, because showFile stands back once the default is prevented.
        // Swapped, "/a.png" could open both as a path and in the viewer, since showPicture makes
        // no such check.
        showPicture(event);
        showFile(event);
      }}
    >
      {words.length > 0 ? <Inline tokens={words} plain /> : label || href}
    </a>
  );
}

function Picture({ token }: { token: Tokens.Image }) {
  const find = useContext(SurroundingsContext)?.findPicture;
  const { href, text } = token;
  const [source, setSource] = useState<string | null>(null);
  useEffect(() => {
    // The scheme needs two characters or more before its colon, so the "C:" of a Windows path is
    // not taken for one. Web pictures are not looked up and stay links.
    if (!find || !safeHref(href) || /^(?:[a-z][a-z0-9+.-]+:|\/\/)/i.test(href)) return;
    // An answer that arrives after the address changed or the picture was unmounted must not set
    // the source.
    let wanted = true;
    find(decoded(pathOf(href))).then(
      (found) => wanted && setSource(found),
      () => {}, // the link stays
    );
    return () => {
      wanted = false;
    };
  }, [find, href]);
  return source ? <img src={source} alt={text} /> : <Link token={token} />;
}

/** `plain` leaves paths as text: a button can't stand inside a link. */
function Inline({ tokens, plain }: { tokens: readonly MarkedToken[]; plain?: boolean }) {
  return tokens.map((token, index) => {
    const key = `${index}`;
    if (isBreak(token)) return <br key={key} />;
    switch (token.type) {
      case 'strong':
      case 'em':
      case 'del': {
        const Tag = token.type;
        return (
          <Tag key={key}>
            <Inline tokens={token.tokens as MarkedToken[]} plain={plain} />
          </Tag>
        );
      }
      case 'codespan':
        return isPathLike(token.text) && !plain ? <PathChip key={key} path={token.text} /> : <code key={key}>{token.text}</code>;
      case 'link':
        // An anchor can't stand inside another, so within a link only the text is left.
        return plain ? token.text : <Link key={key} token={token} />;
      case 'image':
        return plain ? token.text : <Picture key={key} token={token} />;
      default: {
        const text = textOf(token);
        if (plain) return text;
        // "Saved /home/ana/b.csv." becomes text, a chip and the full stop as text.
        return splitPaths(text).map((piece, at) =>
          piece.path ? <PathChip key={`${key}.${at}`} path={piece.text} /> : <Fragment key={`${key}.${at}`}>{piece.text}</Fragment>,
        );
      }
    }
  });
}

const Words = ({ of }: { of: { text: string } }) => <Inline tokens={wordsOf(of)} />;

const LONG_CELL = 140;

function LongCell({ cell }: { cell: Tokens.TableCell }) {
  const strings = useUiStrings();
  const [open, setOpen] = useState(false);
  // The hooks stand above this return because a streaming cell can grow past the limit between two
  // drawings, and React needs the same hooks each time.
  if (plainText(wordsOf(cell)).length <= LONG_CELL) return <Words of={cell} />;
  const toggle = () => setOpen(!open);
  return (
    <div
      role="button"
      tabIndex={0}
      className="av-cell"
      aria-expanded={open}
      title={open ? undefined : strings.showAll}
      onClick={(event) => !(event.target as Element).closest('a, button') && toggle()}
      onKeyDown={(event) => {
        // Keys pressed on a link or chip inside the cell bubble up to here and must not fold it.
        if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
        // Space would otherwise scroll the page as well.
        event.preventDefault();
        toggle();
      }}
    >
      <Words of={cell} />
    </div>
  );
}

const alignment = ({ align }: Tokens.TableCell) => ({ textAlign: align ?? 'start' }) as const;

const Row = memo(function Row({ cells }: { cells: Tokens.TableCell[] }) {
  return (
    <tr>
      {cells.map((cell, column) => (
        <td key={`${column}`} style={alignment(cell)}>
          <LongCell cell={cell} />
        </td>
      ))}
    </tr>
  );
});

function Table({ table }: { table: Tokens.Table }) {
  const strings = useUiStrings();
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table is scrolled with the keyboard
    <section className="av-table-wrap" tabIndex={0} aria-label={strings.table}>
      <table dir={blocksDirection([table])}>
        <thead>
          <tr>
            {table.header.map((cell, column) => (
              <th key={`${column}`} style={alignment(cell)}>
                <Words of={cell} />
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {table.rows.map((row, index) => (
            <Row key={`${index}`} cells={row} />
          ))}
        </tbody>
      </table>
    </section>
  );
}

const Block = memo(function Block({ block }: { block: MarkedToken }) {
  switch (block.type) {
    case 'heading': {
      // One and two hashes both give h2, three give h3.
      const Tag = `h${Math.max(2, block.depth)}` as 'h2';
      return (
        <Tag dir="auto">
          <Words of={block} />
        </Tag>
      );
    }
    case 'code':
      // Takes the leading word only: "Js title" gives "js". The pattern also matches nothing at
      // all, so exec finds a match even without a language.
      return <CodeBlock language={/^[\w+.#-]*/.exec(block.lang ?? '')![0].toLowerCase()} text={block.text} />;
    case 'hr':
      return <hr />;
    case 'blockquote': {
      const inside = block.tokens as MarkedToken[];
      return (
        <blockquote dir={blocksDirection(inside)}>
          <Blocks blocks={inside} />
        </blockquote>
      );
    }
    case 'table':
      return <Table table={block} />;
    case 'list': {
      const Tag = block.ordered ? 'ol' : 'ul';
      // Bullets get an empty array, so each number is undefined and the item has no value
      // attribute.
      const numbers = block.ordered ? itemNumbers(block.items) : [];
      return (
        <Tag dir={blocksDirection([block])}>
          {block.items.map((item, index) => (
            <Item key={`${index}`} item={item} number={numbers[index]} />
          ))}
        </Tag>
      );
    }
    case 'space':
    // Item draws the box itself from item.task, so the token would be a second one.
    case 'checkbox':
      return null;
    default:
      return (
        <p dir="auto">
          <Words of={'text' in block ? block : { text: block.raw }} />
        </p>
      );
  }
});

/**
 * Growing text adds blocks at the end, so the index keeps a finished block matched with its former
 * drawing.
 */
const Blocks = ({ blocks }: { blocks: readonly MarkedToken[] }) => blocks.map((block, index) => <Block key={`${index}`} block={block} />);

const Item = memo(function Item({ item, number }: { item: Tokens.ListItem; number?: number }) {
  const inside = item.tokens as MarkedToken[];
  const label = item.task ? plainText(wordsOf({ text: item.text.split('\n', 1)[0]! })) : undefined;
  return (
    <li className={item.task ? 'av-task' : undefined} value={number}>
      {item.task && <input type="checkbox" disabled checked={item.checked ?? false} aria-label={label} />}
      <Blocks blocks={inside} />
    </li>
  );
});

function Prose({ text }: { text: string }) {
  // The reader remembers pieces between texts, so each mounted answer needs its own and must keep
  // it across drawings.
  const read = useMemo(createReader, []);
  const blocks = useMemo(() => read(text), [read, text]);
  return (
    <div className="av-prose" dir={blocksDirection(blocks)}>
      <Blocks blocks={blocks} />
    </div>
  );
}

/** Draws an answer. While it streams, only the blocks, table rows and list items that changed are drawn again. */
export const Markdown = memo(function Markdown({ text }: { text: string }) {
  // Reading happens inside Prose and not here, so that an error in it is thrown below OrPlain,
  // which can then show the text itself.
  return (
    <OrPlain text={text}>
      <Prose text={text} />
    </OrPlain>
  );
});
