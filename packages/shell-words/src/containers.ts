/** What "docker" and its kin are asked for: more than the images and containers of one project, and strangers' programs. */
import { TOKEN, UNKNOWN } from './expand';
import { isHarmless, onlyLooks } from './harmless';
import type { Judge } from './sends';

/** Steps that stay with the images and containers of this computer; volumes hold what nothing brings back. */
const OWN_STEPS =
  /^ (?:-\S+ )*(?:(?:buildx|container|image|network|system(?= df )|volume(?= create )|compose(?: -\S+(?: [^\s-]\S*)??)*?) )?(?:attach|bake|build|commit|config(?= -| $)|connect|cp|create|df|disconnect|down|events|exec|export|images|import|kill|load|login|logout|pause|port|pull|rename|restart|rmi?|run|save|start|stats|stop|tag|unpause|up|wait|watch) /;
/** Options of a container: those without a value of their own behind them, and all others. */
export const CONTAINER_OPTIONS = String.raw`(?: -(?:[dithPqT]+|-(?:build|detach|init|interactive|no-\w+|privileged|quiet|read-only|rm|service-ports|tty)|\S*[/:=]\S*)(?= )| (?=-)\S+ [^\s-]\S*)*`;
/** The options, the image and the first word for its program. */
const IMAGE = new RegExp(`^(?: container)? run(${CONTAINER_OPTIONS}) (\\S+)(?: (\\S+))? `);
/** "docker run -v .:/a maker/program": somebody's own program, which gets orders or a folder. */
function runsStrangeImage(text: string): boolean {
  const [, options = '', image = '', order] = IMAGE.exec(text) ?? [];
  return image.includes('/') && (order !== undefined || / (?:-v|--volume[= ]) ?[./~]|type=bind/.test(options)) && !image.split(/[/:]/).some(isHarmless);
}

export const containers: Judge = (args, _, isCertain) => {
  const text = ` ${args.join(' ')} `;
  return (
    (isCertain && args.length > 0 && (runsStrangeImage(text) || !OWN_STEPS.test(text)) && !onlyLooks(args)) ||
    // Every one that another command lists, of whichever project.
    (/ (?:kill|pause|restart|rmi?|stop) /.test(text) && args.some((word) => word === TOKEN || word === UNKNOWN)) ||
    / --(?:privileged(?:=true)?|pid[= ]host) | find .*-delete |^ -(?:H|c|-host|-context)| (?:down|rm) (?:.* )?(?:-[a-z]*v|--vol)/.test(text)
  );
};
