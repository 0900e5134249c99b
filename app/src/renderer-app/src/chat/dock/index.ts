export { APPROVAL, ApprovalPicker } from './approval-picker';
export { Dock } from './dock';
export { ModelPicker, ROUTED_LINE } from './model-picker';
