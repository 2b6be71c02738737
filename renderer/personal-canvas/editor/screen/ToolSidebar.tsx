/*
 * Builds the sidebar from three sections: tools, selection and adjustments. The active tool in the
 * editor's state decides which options appear under the tool grid, while the other two sections
 * stay whatever the tool. A click in the grid changes that state, and the sidebar follows from
 * there.
 */
import { Crop, Eraser, Hand, ImagePlus, LassoSelect, SlidersHorizontal, Stamp, Type, Wrench } from 'lucide-react';
import { AdjustmentOptions, ResetAdjustmentsButton } from '../layers/AdjustmentOptions.tsx';
import { ImageOptions } from '../layers/ImageOptions.tsx';
import { TextOptions } from '../layers/TextOptions.tsx';
import { isBrushTool } from '../editorTools.ts';
import { useEditorState } from '../useEditor.ts';
import { BrushOptions } from './BrushOptions.tsx';
import { CropOptions } from './CropOptions.tsx';
import { SelectionOptions } from './SelectionOptions.tsx';
import { SidebarSection } from './SidebarSection.tsx';
import { type ToolEntry, ToolGrid } from './ToolGrid.tsx';
import styles from './ToolSidebar.module.css';

/**
 * The buttons appear in this order. An entry here gives a tool its button only; its options need a
 * condition in `ToolSidebar` as well.
 */
const tools: ToolEntry[] = [
  { id: 'move', label: '移动查看', description: '拖动画布或叠加图层', icon: Hand },
  { id: 'smart-eraser', label: '智能橡皮', description: '去文字、小物体', icon: Eraser },
  { id: 'clone', label: '仿制图章', description: '复制附近纹理', icon: Stamp },
  { id: 'text', label: '添加文字', description: '标题、说明与标注', icon: Type },
  { id: 'image', label: '添加图片', description: '叠加素材或水印', icon: ImagePlus },
  { id: 'crop', label: '裁剪工具', description: '拖动边缘或四角', icon: Crop },
];

export function ToolSidebar() {
  // `perspective` can be active too, though it has no entry in `tools`: no button is then marked
  // as pressed, but the image options stay open. For `move` there are no options at all.
  const activeTool = useEditorState((state) => state.activeTool);
  return (
    <div className={styles.sidebar}>
      <div className={styles.sections}>
        <SidebarSection id="tools" title="工具" icon={Wrench}>
          <ToolGrid tools={tools} />
          {isBrushTool(activeTool) && <BrushOptions />}
          {activeTool === 'text' && <TextOptions />}
          {(activeTool === 'image' || activeTool === 'perspective') && <ImageOptions />}
          {activeTool === 'crop' && <CropOptions />}
        </SidebarSection>
        <SidebarSection id="selection" title="选择区域" icon={LassoSelect}>
          <SelectionOptions />
        </SidebarSection>
        <SidebarSection id="adjustments" title="图片调整" icon={SlidersHorizontal} action={<ResetAdjustmentsButton />}>
          <AdjustmentOptions />
        </SidebarSection>
      </div>
    </div>
  );
}
