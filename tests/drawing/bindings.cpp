#include "frame/bindings/qel.h"

#include <gtest/gtest.h>

using namespace tovk;

namespace {

TEST(GraphicsBindings, MakeObjectsByName) {
  const CQELColorSpace gray = QELNewBaseColorSpace(qel::ColorSpace::gray, 0);
  ASSERT_TRUE(gray);
  const CQELRasterPort port = QELNewImagePort(QELNewImage({.space = gray, .bounds = {0, 0, 4, 4}}));
  ASSERT_TRUE(port);
  port->Erase();
  port->SetColorServer(QELNewConstantServer(gray, {0.2f}), {}, false);
  port->Rectangle(0, 0, 2, 2), port->Fill();
  EXPECT_EQ(port->GetImage(0)->row(0)[0], 51);
  EXPECT_EQ(port->GetImage(0)->row(3)[3], 255);
  EXPECT_FALSE(port->GetImage(1));

  const CQELPort any = port;
  EXPECT_TRUE(QELPortAs<qel::RasterPort>(any));
  EXPECT_FALSE(QELPortAs<qel::FlatteningPort>(any));
  EXPECT_EQ(QELNewNullPort()->GetPortType(), qel::Port::null);
}

TEST(GraphicsBindings, AnswerNothingWhenRefusedOrMissing) {
  EXPECT_FALSE(QELNewBaseColorSpace(qel::ColorSpace::separation, 0));
  EXPECT_FALSE(QELNewImage({.space = {}, .bounds = {0, 0, 4, 4}}));
  QELUnregister();
  EXPECT_FALSE(QELNewBaseColorSpace(qel::ColorSpace::gray, 0));
  QELRegister();
  EXPECT_TRUE(QELNewBaseColorSpace(qel::ColorSpace::gray, 0));
  EXPECT_FALSE(TAVErrorIsLatched());
}

}  // namespace
