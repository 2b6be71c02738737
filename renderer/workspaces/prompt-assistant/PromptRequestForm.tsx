/*
 * Edits the draft of a request without holding any of it: fields show the draft's values, and each
 * edit goes up as a partial change for the parent to merge. Typing and choosing have separate
 * callbacks. A question shows just its text and preferences, while images and videos also ask for
 * a product name and a target. Being busy disables the choices but leaves the text fields
 * editable.
 */
import { Check } from 'lucide-react';
import { useEffect, useId, useRef } from 'react';
import { ChoiceCard } from '../../ui/ChoiceCard.tsx';
import { Field } from '../../ui/Field.tsx';
import { TextArea } from '../../ui/TextArea.tsx';
import styles from './PromptRequestForm.module.css';
import type { PromptDraft } from './promptDraft.ts';
import { listPromptPreferences } from './promptPreferences.ts';
import { listPromptTargets } from './promptTargets.ts';

/**
 * Used for the field's limit and its counter alike. The counter goes by UTF-16 units, so an emoji
 * such as 😀 counts as 2 of the 50.
 */
const productNameLimit = 50;

/**
 * A question may be ten times as long as the requirements. Changing the mode through
 * changePromptMode empties the text, so a long question isn't carried into a field with the
 * shorter limit.
 */
const textFields = {
  image: { limit: 200, hint: '例如：以产品为视觉中心，柔和侧光，突出磨砂金属材质，留出左侧文案空间' },
  video: { limit: 200, hint: '例如：镜头缓慢环绕商品，表面高光自然流动，结尾停在品牌标识' },
  text: { limit: 2000, hint: '直接输入任何问题，例如：分析上传图片中的设计问题，或者解释这个模型适合做什么' },
};

interface PromptRequestFormProps {
  draft: PromptDraft;
  busy: boolean;
  /**
   * Gets just the edited field, the product name or the text.
   */
  onType: (change: Partial<PromptDraft>) => void;
  /**
   * Gets the new target id, or the complete new list of preferences rather than the one that was
   * toggled.
   */
  onChoose: (change: Partial<PromptDraft>) => void;
  /**
   * Carries no data, since the parent already holds the draft. Whether the draft is complete or a
   * request is running isn't checked before the call.
   */
  onSubmit: () => void;
}

export function PromptRequestForm({ draft, busy, onType, onChoose, onSubmit }: PromptRequestFormProps) {
  const { mode, targetId, productName, text, preferences } = draft;
  // Ties the text area to its heading for screen readers, with an id that stays unique on the
  // page.
  const id = useId();
  const isQuestion = mode === 'text';
  const { limit, hint } = textFields[mode];
  // Lets the effect find the first element marked data-safe: the product name, or the text area
  // for a question. The effect runs once per mount, so the parent has to mount a new form for the
  // focus to follow a change of mode. The mark is set to undefined rather than false, because
  // React would write "false" and the selector would still match.
  const formRef = useRef<HTMLFormElement>(null);
  /** Also after a change of the mode, which brings another form. */
  useEffect(() => formRef.current?.querySelector<HTMLElement>('[data-safe]')?.focus(), []);
  const optional = <span className={styles.optional}>（可选）</span>;
  return (
    <form
      ref={formRef}
      className={styles.form}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page, losing the state
        // of the app.
        event.preventDefault();
        onSubmit();
      }}
    >
      {!isQuestion && (
        <>
          <Field
            label={<>商品名称 {optional}</>}
            note={`${productName.length} / ${productNameLimit}`}
            maxLength={productNameLimit}
            placeholder="例如：保温杯、蓝牙耳机、香薰蜡烛"
            data-safe
            value={productName}
            onChange={(event) => onType({ productName: event.currentTarget.value })}
          />
          <section>
            <header className={styles.heading}>
              <h3>生成目标</h3>
              <small className="faint">
                选择一个目标，AI 会据此组织{mode === 'video' ? '运动与镜头重点' : '画面重点'}
              </small>
            </header>
            <div className={styles.targets}>
              {listPromptTargets(mode).map((target) => (
                <ChoiceCard
                  key={target.id}
                  name={target.title}
                  hint={target.description}
                  icon={target.icon}
                  isChosen={target.id === targetId}
                  disabled={busy}
                  onClick={() => onChoose({ targetId: target.id })}
                />
              ))}
            </div>
          </section>
        </>
      )}
      <section>
        <header className={styles.heading}>
          <h3 id={id}>{isQuestion ? '你的问题' : <>补充要求 {optional}</>}</h3>
          <small className="faint">
            {isQuestion ? '模型会直接回答，不会改写为商拍提示词' : '可直接输入，也可组合常用偏好'}
          </small>
        </header>
        <TextArea
          aria-labelledby={id}
          className={isQuestion ? styles.question : styles.requirements}
          maxLength={limit}
          placeholder={hint}
          data-safe={isQuestion || undefined}
          note={isQuestion && '可以只输入文字，也可以上传图片后让模型识别、解释或提出建议。'}
          value={text}
          onChange={(event) => onType({ text: event.currentTarget.value })}
        />
        <div className={styles.preferences}>
          {listPromptPreferences(mode).map((preference) => {
            // A click removes a chosen preference or appends a new one, in a new array each time.
            // With A and B chosen, clicking A leaves B; clicking A again gives B, A, and this
            // order is the one that reaches the model.
            const isChosen = preferences.includes(preference);
            return (
              <button
                key={preference}
                type="button"
                aria-pressed={isChosen}
                disabled={busy}
                onClick={() =>
                  onChoose({
                    preferences: isChosen
                      ? preferences.filter((chosen) => chosen !== preference)
                      : [...preferences, preference],
                  })
                }
              >
                {isChosen && <Check size={12} aria-hidden />}
                {preference}
              </button>
            );
          })}
        </div>
      </section>
    </form>
  );
}
