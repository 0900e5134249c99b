/** What "docker" and its kin are asked for: more than the images and containers of one project, and strangers' programs. */
import { TOKEN, UNKNOWN } from './expand';
import { isHarmless } from './harmless';
import { onlyLooks } from './only-looks';
import { names, type Rule, told } from './rule';
import { afterOptions, CONTAINER_FLAGS } from './runners';

const GROUPS = names('buildx compose container image network');
/** Steps that stay with the images and containers of this computer; volumes hold what nothing brings back. */
const OWN_STEPS = names(
  'attach bake build commit config connect cp create disconnect down events exec export images import kill load login logout pause port pull rename restart rm rmi ' +
    'run save start stats stop tag unpause up wait watch',
);

/** "docker run -v .:/a maker/program": somebody's own program, which gets orders or a folder. */
function runsStrangeImage(args: readonly string[]): boolean {
  const at = afterOptions(args, 0, CONTAINER_FLAGS);
  const image = args[at] ?? '';
  return image.includes('/') && !image.split(/[/:]/).some(isHarmless) && (at < args.length - 1 || told(/ (?:-v|--volume)[ =]?[./~]/)(args));
}

export const containers: Rule = (args) => {
  const at = afterOptions(args, GROUPS.has(args[0]!) ? 1 : 0, CONTAINER_FLAGS);
  const step = args[at] ?? '';
  return (
    (args.length > 0 && (step === 'run' ? runsStrangeImage(args.slice(at + 1)) : !OWN_STEPS.has(step)) && !onlyLooks(args)) ||
    // Every one that another command lists, of whichever project.
    (/^(?:kill|pause|restart|rmi?|stop)$/.test(step) && args.some((word) => word === TOKEN || word === UNKNOWN)) ||
    told(/ --privileged | (?:exec|run) .* (?:rm (?:-\S+ )*[*/]|-delete )|^ (?:-H|-c|--host|--context)\b| (?:down|rmi?) (?:.* )?(?:-[a-z]*[av]|--(?:all|vol))/)(
      args,
    )
  );
};
