/** The apps that the person has agreed to run, each with its commands: nobody is asked twice about the same. */
import { readJson, writeJson } from '../../programs/json-file';

const MOST = 500;

export function createAgreed(file: string) {
  const read = (): string[] => {
    const list = readJson(file);
    return Array.isArray(list) ? list : [];
  };
  return {
    has: (text: string): boolean => read().includes(text),
    add: (text: string): void => writeJson(file, [...read().filter((known) => known !== text), text].slice(-MOST)),
  };
}
