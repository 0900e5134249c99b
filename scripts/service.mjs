// Starts the local service with settings that came through its input: other programs can read the environment that a
// process was started with, but not what it was told. The rest of the input stays open as long as its starter lives.
const received = [];
let line;
while (line === undefined) {
  const chunk = process.stdin.read();
  if (chunk === null) {
    await new Promise((resolve) => process.stdin.once('readable', resolve));
    continue;
  }
  received.push(chunk);
  const text = Buffer.concat(received);
  const end = text.indexOf('\n');
  if (end >= 0) line = text.subarray(0, end).toString();
}
Object.assign(process.env, JSON.parse(line));
await import('../platform/service/build/service.mjs');
