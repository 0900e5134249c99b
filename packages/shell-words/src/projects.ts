/** Programs that build, run and bring in what a project needs: they pass but for the steps by which others get something, or something is gone. */
import { dropsData } from './databases';
import { onlyLooks } from './only-looks';
import { names, type Rule, type Test, told } from './rule';

/** They build, run or manage a project, and may do anything but a few steps that most of them know by the same names. */
export const TOOLS =
  'act airflow alembic ant arduino-cli artisan astro bazel bazelisk bower buf bumpver bundle cabal cap celery changeset clj clojure cmake code colima composer ' +
  'conan configure console cpack ctest dart datasette dbt django-admin docusaurus dune electron electron-forge eleventy elm esbuild expo fastapi ' +
  'flask flit flutter gatsby gmake goreleaser gradio gradle gradlew grunt gulp hatch hg hugo invoke ionic jekyll jj jupyter just kind knex lake lein lerna ' +
  'luarocks make manage.py mdbook meson minikube mix mkdocs mvn mvnw nest next ng ninja nodemon nox npm-run-all nuget nuxi nuxt nx ollama opam ' +
  'parcel pdm pelican pio pipenv platformio pm2 pod poe pre-commit quarto rails rake react-native react-scripts rebar3 remix rollup run-p run-s rye sass sbt ' +
  'scons scrapy sequelize sequelize-cli setup.py sqlc sqlx stack storybook svelte-kit swift symfony tensorboard tailwindcss task tauri tox trunk tsup turbo twine typeorm ' +
  'vagrant vite vitepress vsce vue-cli-service wasm-pack webpack xcodebuild yo zig zola';

/** They bring programs to this computer, and take them away. */
export const PACKAGES =
  'apk apt apt-cache apt-file apt-get asdf brew choco cpanm dnf dpkg flatpak fnm n nix nix-build nix-shell nvm pacman pip-compile pip-sync port ' +
  'pyenv rbenv rpm rustup scoop virtualenv volta winget yum zypper';

/** By these steps others get something, or something is gone, also as parts of a word: "uploadArchives", "//app:push", but no "UploadTest". */
const GIVES_OR_TAKES = names('credentials delete deploy destroy drop jib publish purge push secrets sonar submit tunnel unpublish upload yank');
const givesOrTakes = (word: string) =>
  word !== 'publishToMavenLocal' &&
  word
    .replace(/^\w+\./, '')
    .split(/[:=-]|(?=[A-Z])/)
    .some((part) => GIVES_OR_TAKES.has(part));

/** A database goes back to an earlier form, without what was added since: "db:migrate:down", "reset-db", "migrate shop zero". */
const DATABASES = names('database databases db ecto fixtures migrate migration migrations schema');
const TAKES_BACK = names('--accept-data-loss 0 VERSION=0 clean down drop fresh load redo refresh replant reset revert rollback setup truncate undo wipe zero');
export const takesBack: Test = (args) =>
  args.some((word, index) => {
    const parts = /[\s/]/.test(word) ? [] : word.split(/[^a-z]+/i);
    return (
      parts.some((part) => DATABASES.has(part)) && [...parts, ...args.slice(index + 1, index + 3)].some((part) => TAKES_BACK.has(part.replace(/^0\d.*/, '0')))
    );
  });

export const tool: Rule = (args, input) =>
  takesBack(args) ||
  told(/^ release | release:| (?:downgrade|flush) |(?:delete|destroy|update)_all|[.:>](?:delete|truncate)\(|&:destroy/)(args) ||
  (args.some(givesOrTakes) && !told(/ --dry-run (?!.*dry)/)(args)) ||
  [...args, ...input].some(dropsData);

/** Settings and rights that hold beyond the project. */
const SETTINGS = names('access c config deprecate dist-tag hook org owner profile set tag team token trust');
const setsUp: Test = (args) => SETTINGS.has(args[0] ?? '') && !onlyLooks(args);
/** A package's name tells whose it is; an address, or "user/repository", may give something else each time. */
const FROM_ADDRESS = /(?:^ (?:-\S+ |exec |init |run )*| (?:add|i|import|install) (?:\S+ ){0,50}?)(?:\S*:\/\/|git\w*:|(?<!run )[\w-]+\/[\w-]+ )/;
const LISTS = / (?:-[cfi]|-r(?! \w+:)|--\S*(?:links|registry|source|url)) \S+/g;
const isFromAddress: Test = (args) => FROM_ADDRESS.test(` ${args.join(' ')} `.replace(LISTS, ''));
const REMOVES = / (?:autoremove|purge|remove|rm|self|uninstall) /;
/** Takes away what every project uses. */
const removesForAll: Test = (args) => told(REMOVES)(args) && told(/ (?:-g|--all|--global|env|global|self|tool|toolchain) /)(args);

export const packages: Test = told(REMOVES);
export const manager: Rule = (args, input) => [tool, setsUp, isFromAddress, removesForAll].some((asks) => asks(args, input));
