/*
 * Checks the documents that `compileConfig` and `compileCatalog` return for a few small inputs:
 * default limits, relay address, model ids and members that must be absent. Nothing is started or
 * fetched; the addresses are only text.
 */
import { expect, test } from 'vitest';
import { compileCatalog, compileConfig, REMOVED_PLUGINS } from './configuration';

test('a model described by name alone gets the usual limits', () => {
  const config = compileConfig({ relayUrl: 'http://127.0.0.1:9//', model: 'vantle-pro', models: { 'vantle-pro': { name: 'Pro', attachment: false } } });
  const provider = config.provider.agentvantle;
  // Of the two closing slashes just one is removed, so the other stays before `/v1`.
  expect(provider?.options.baseURL).toBe('http://127.0.0.1:9//v1');
  expect(provider?.models['vantle-pro']).toEqual({
    name: 'Pro',
    limit: { context: 200_000, output: 32_768 },
    attachment: false,
    reasoning: true,
    tool_call: true,
  });
  expect([config.model, config.small_model]).toEqual(['agentvantle/vantle-pro', 'agentvantle/vantle-flash']);
  // The catalog reports attachments as taken even where the description says false; only the
  // configuration follows the description.
  expect(compileCatalog({ models: { x: { name: 'X', attachment: false } } }).agentvantle?.models.x?.attachment).toBe(true);
});

test('without choices the document describes the small model and leaves absent members out', () => {
  const config = compileConfig({ relayUrl: 'http://127.0.0.1:9/' });
  expect(config.provider.agentvantle?.options.baseURL).toBe('http://127.0.0.1:9/v1');
  expect(config.provider.agentvantle?.models).toHaveProperty(['vantle-flash', 'interleaved', 'field'], 'reasoning_content');
  for (const member of ['shell', 'skills', 'mcp']) expect(config).not.toHaveProperty(member);
  // The set drops duplicates, so 40 holds only while the 12 own and 28 provider ids all differ.
  expect(new Set(REMOVED_PLUGINS).size).toBe(40);
});
