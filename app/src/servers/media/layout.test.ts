/*
 * Checks which size is read from a drawing's root tag, and that a page given one side keeps the
 * drawing's proportions.
 */
import { expect, test } from 'vitest';
import { testProject } from '../../documents/testing/project';
import { drawingSize, pageOf } from './layout';

const { put } = testProject();

// In the third row 1in is 96 pixels, and the 200 by 100 view makes that 48 high.
test.each([
  ['<?xml version="1.0"?><!-- <svg width="1"> --><svg xmlns="x" width="800" height="1240.5">', { width: 800, height: 1240.5 }],
  ['<svg width="100%" height="100%" viewBox="0 0 640 480">', { width: 640, height: 480 }],
  ['<svg viewBox="0,0,200,100" width="1in">', { width: 96, height: 48 }],
  ['<svg data-note="a > b" height="10">', undefined],
])('%s has a size of its own', (svg, size) => expect(drawingSize(svg)).toEqual(size));

test('a drawing is made into a picture whole, in any width', async () => {
  put('chart.svg', '<svg xmlns="http://www.w3.org/2000/svg" width="800" height="1000"/>');
  expect(await pageOf({ picture: 'chart.svg', width: 1600 })).toMatchObject({ width: 1600, height: 2000 });
});
