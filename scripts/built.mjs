// Before all unit tests: the programs that some of them start, built once.
import { build } from './build.mjs';

export default () => build(['engine', 'desktop', 'app', 'skills']);
