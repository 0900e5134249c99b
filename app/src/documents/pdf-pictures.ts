/** Tells scanned pages that carry a few words of their own, such as a stamp or a page number, from pages that are read whole. */
import type { PDFPageProxy } from 'pdfjs-dist';

type Matrix = [number, number, number, number, number, number];
type Operators = typeof import('pdfjs-dist')['OPS'];

const times = ([a, b, c, d, e, f]: Matrix, [g, h, i, j, k, l]: Matrix): Matrix => [
  a * g + c * h,
  b * g + d * h,
  a * i + c * j,
  b * i + d * j,
  a * k + c * l + e,
  b * k + d * l + f,
];

/** How much of a page its pictures cover: 1 for all of it. */
export async function pictureShare(page: PDFPageProxy, OPS: Operators): Promise<number> {
  const { fnArray, argsArray } = await page.getOperatorList();
  const pictures = new Set([OPS.paintImageXObject, OPS.paintInlineImageXObject, OPS.paintImageMaskXObject]);
  const saved: Matrix[] = [];
  let matrix: Matrix = [1, 0, 0, 1, 0, 0];
  let covered = 0;
  for (const [index, operator] of fnArray.entries()) {
    if (operator === OPS.save) saved.push(matrix);
    else if (operator === OPS.restore) matrix = saved.pop() ?? matrix;
    else if (operator === OPS.transform) matrix = times(matrix, Array.from(argsArray[index] as ArrayLike<number>) as Matrix);
    else if (pictures.has(operator)) covered += Math.abs(matrix[0] * matrix[3] - matrix[1] * matrix[2]);
  }
  const [left = 0, bottom = 0, right = 0, top = 0] = page.view;
  return covered / ((right - left) * (top - bottom));
}
