import { ChevronDown, ChevronUp, type LucideIcon } from 'lucide-react';
import { type ReactNode, useEffect, useId, useRef } from 'react';
import { type EditorSectionId, findToolSection } from '../editorTools.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './SidebarSection.module.css';

interface SidebarSectionProps {
  id: EditorSectionId;
  title: string;
  icon: LucideIcon;
  /** Stands in the head while the section is open. */
  action?: ReactNode;
  children: ReactNode;
}

export function SidebarSection({ id, title, icon: Icon, action, children }: SidebarSectionProps) {
  const { tools } = useEditor();
  const isOpen = useEditorState(({ openSections }) => openSections[id]);
  const tool = useEditorState(({ activeTool }) => (findToolSection(activeTool) === id ? activeTool : null));
  const sectionRef = useRef<HTMLElement>(null);
  const contentId = useId();
  const Chevron = isOpen ? ChevronUp : ChevronDown;
  useEffect(() => {
    if (isOpen) reveal(sectionRef.current);
  }, [isOpen]);
  useEffect(() => {
    // Pictures are adjusted by the section's own sliders, which must not move away from the pointer.
    if (tool && tool !== 'adjust') reveal(sectionRef.current);
  }, [tool]);
  return (
    <section ref={sectionRef} className={styles.section}>
      <div className={styles.head}>
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={contentId}
          className={styles.toggle}
          onClick={() => tools.toggleSection(id)}
        >
          <Icon size={16} aria-hidden />
          <span>{title}</span>
          <Chevron size={16} className={styles.chevron} aria-hidden />
        </button>
        {isOpen && action}
      </div>
      <div id={contentId} hidden={!isOpen} className={styles.content}>
        {isOpen && children}
      </div>
    </section>
  );
}

/** Scrolls as much of it into view as there is room for, its head in any case. */
function reveal(section: HTMLElement | null): void {
  section?.scrollIntoView({ block: 'nearest' });
  section?.firstElementChild?.scrollIntoView({ block: 'nearest' });
}
