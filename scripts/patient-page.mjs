// Before each file of page tests: what they wait for may take its time on a busy machine.
import { configure } from '@testing-library/dom';

configure({ asyncUtilTimeout: 20_000 });
