import { execFile } from 'node:child_process';
import { windowsProgram } from './programs.mjs';

/** Ends a process on Windows with all that it started: there are no process groups, but this program knows the tree. */
export const endTree = (pid: number): Promise<void> =>
  new Promise((done) => {
    execFile(windowsProgram('taskkill.exe'), ['/pid', String(pid), '/t', '/f'], { windowsHide: true }, (error) => {
      try {
        if (error) process.kill(pid);
      } catch {
        // It has ended already.
      }
      done();
    });
  });
