/*
 * Runs reasonIn over sample output of failed programs and expects the one line that tells why each
 * ended, without stack frames, version lines or log hints.
 */
import { expect, it } from 'vitest';
import { reasonIn } from './last-words';

/**
 * Starts with a line break so that it can follow a message directly; its frames are indented,
 * which is what makes reasonIn pass over them.
 */
const stack = '\n    at start (/srv/index.js:4:9)\n    at node:internal/main/run_main_module:28:49';

// The Rust row needs the line after "panicked at", npm's the first telling line past "code", and
// the usage row, with no error in it, falls back to the last line.
it.each([
  [`/srv/index.js:4\n  throw new Error('x');\n  ^\n\nError: KEY is missing${stack}\n\nNode.js v20.20.2\n`, 'Error: KEY is missing'],
  [
    `Error [ERR_MODULE_NOT_FOUND]: Cannot find package 'x'${stack} {\n  code: 'ERR_MODULE_NOT_FOUND'\n}\n\nNode.js v20.20.2`,
    "Error [ERR_MODULE_NOT_FOUND]: Cannot find package 'x'",
  ],
  ['Traceback (most recent call last):\n  File "a.py", line 3, in <module>\n    main()\nValueError: no key\n', 'ValueError: no key'],
  ["thread 'main' panicked at src/main.rs:2:5:\nno key\nnote: run with `RUST_BACKTRACE=1`", 'no key'],
  ['panic: no key\n\ngoroutine 1 [running]:\nmain.main()\n\t/srv/main.go:4 +0x1\nexit status 2', 'panic: no key'],
  ['npm error code E404\nnpm error 404 Not Found - GET x\nnpm error A complete log of this run can be found in: /x', 'npm error 404 Not Found - GET x'],
  ['starting\nUsage: server --port N\n', 'Usage: server --port N'],
  ['', ''],
])('finds the line that says why in %j', (printed, reason) => {
  expect(reasonIn(printed)).toBe(reason);
});
